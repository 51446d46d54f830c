// Watches if the phone's tracking works. While tracking is lost, the camera's pose is meaningless. So the receiver's
// fixes may move the camera, by a shift of the session's origin. If tracking finds its old position again, this shift
// is undone.
#pragma once

#include <optional>

#include "ArSession.h"
#include "Component.h"
#include "Placement.h"
#include "SceneObject.h"

namespace plom {

// Create it after the component that positions the main camera, so that its OnEveryFrame runs later.
class TrackingWatch : public Component {
 public:
  bool IsWorking() const { return _isTrackingWorking; }
  // True if tracking does not work now, but may start to. Phones that do not support tracking return false.
  bool IsWorthWaitingFor() const;
  // True if tracking has worked before, but not now.
  bool IsLost() const { return _trackingLoss.has_value(); }
  double SecondsLost() const;
  // Start of the current period of tracking without interruption, in monotonic seconds. While tracking is lost, this is
  // the last period. A changed origin also starts a new one.
  double TrackedSince() const { return _trackedSince; }
  // Like TrackedSince(), but a jump also starts a new period. The correctors ignore older fixes.
  double SteadySince() const { return std::max(_trackedSince, _lastJumpAt); }

  // Returns the main camera's position in the world, minus all jumps. To know how far the user has walked, compare two
  // of these results.
  Vector3 PositionWithoutJumps() const;

  void ShiftCamera(const Vector3& shift);  // moves the camera by this vector. Call it only while tracking is lost

  // True while the application waits for a receiver to measure the user's position after a jump or a failed
  // relocalisation. This takes at most 3 s. In this time, the scene may be in the wrong place.
  bool IsReceiverAwaited = false;

  // Tracking has a new origin, although it continues as if the phone had not moved. Earlier positions are no longer
  // valid.
  Event<> OriginChanged;
  // Tracking works again, but has not found its old position. The camera stays where the receiver has moved it, or at
  // the phone's own estimate. Its position may be wrong until the next fix.
  Event<> RelocalisationFailed;
  // Tracking works and has corrected its map: in one frame, the camera's position jumps by this vector, although the
  // phone has not moved. Planes and points that tracking has found jump too, but the scene does not.
  Event<const Vector3& /*jump*/> Jumped;

  void OnCreated() override;
  void OnFirstFrame() override;
  void OnEveryFrame() override;

 private:
  struct Loss {
    double Since;                   // monotonic seconds
    Vector3 LastTrackedPosition;    // of the camera, relative to the session's origin
    float MaxReportedDistance = 0;  // from LastTrackedPosition, by the phone's own estimate, in metres
    Vector3 OriginShift{0};         // how far the receiver has moved the session's origin
    bool HasJumped = false;         // the camera has jumped, so tracking has found its old position again
    bool HasOriginChanged = false;
  };

  bool IsJump(const Vector3& step, float seconds);
  void EndLoss(const Vector3& lastStep, bool isJump);

  Ref<SceneObject> _camera;
  Vector3 _lastPosition{0};      // of the camera, relative to the session's origin
  double _lastFrameAt = 0;       // monotonic seconds
  double _lastFrameSeconds = 0;  // duration of the last frame
  bool _isTrackingWorking = false;
  std::optional<Loss> _trackingLoss;
  double _trackedSince = 0, _lastJumpAt = 0;
  Vector3 _sumOfJumps{0};
  Vector3 _recentVelocity{0};  // metres per second, smoothed
};

}  // namespace plom
