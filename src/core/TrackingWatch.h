// Detects when AR tracking is lost, works again, or corrects its map. While tracking is lost, the camera's pose is
// unreliable, so fixes of the GNSS receiver may move the camera: they shift the origin of the AR session. If tracking
// finds its old position again, TrackingWatch undoes this shift.
#pragma once

#include <optional>

#include "ArSession.h"
#include "Component.h"
#include "Placement.h"
#include "SceneObject.h"

namespace plom {

// Create this component after the one that moves the main camera, so that OnEveryFrame() reads the new camera position.
class TrackingWatch : public Component {
 public:
  bool IsTracking() const { return _isTrackingWorking; }
  // True if tracking does not work now, but may start to work. Always false on phones that do not support tracking.
  bool IsTrackingPending() const;
  // True if tracking has worked before, but does not work now.
  bool IsTrackingLost() const { return _trackingLoss.has_value(); }
  double SecondsSinceTrackingLoss() const;  // 0 if tracking is not lost
  // When tracking last started to work, or last changed its origin, in monotonic seconds.
  double TrackedSince() const { return _trackedSince; }
  // The later of TrackedSince() and the time of the camera's last jump. Fixes that were measured before this time do
  // not correct the scene.
  double StableTrackingSince() const { return std::max(_trackedSince, _lastJumpAt); }

  // Returns the main camera's world position, minus the sum of all jumps. The distance between two such positions shows
  // how far the user has walked.
  Vector3 PositionWithoutJumps() const;

  void ShiftCamera(const Vector3& shift);  // moves the camera. Call it only while tracking is lost

  // True while the user has to wait for a fix of the receiver, because the scene may be in the wrong place after a jump
  // or a failed relocalisation. False again after at most 3 s, even without a fix.
  bool WaitsForGnssFix = false;

  // Tracking has a new frame of reference, for example after a phone call. Earlier positions are no longer valid.
  Event<> OriginChanged;
  // Tracking works again, but until the next fix, the camera's position may be wrong. There are two cases:
  // - Tracking has not found its old position. The camera's position is based on the receiver's last fix, or on the
  //   phone's own estimate.
  // - Tracking has found its old position, but the scene was already waiting for a fix when tracking was lost.
  Event<> RelocalisationFailed;
  // Tracking works and has corrected its map: in one frame, the camera's position jumps by this vector, although the
  // phone has not moved. Planes and points that tracking has found jump too, but the scene does not.
  Event<const Vector3& /*jump*/> CameraJumped;

  void OnCreated() override;
  void OnFirstFrame() override;
  void OnEveryFrame() override;

 private:
  struct TrackingLoss {
    double LostAt;                   // monotonic seconds
    Vector3 LastTrackedPosition;     // of the camera, relative to the session's origin
    bool WasFixAwaited;              // WaitsForGnssFix when tracking was lost
    float MaxDistanceWhileLost = 0;  // metres from LastTrackedPosition, as estimated by the phone
    Vector3 OriginShift{0};          // sum of the shifts by ShiftCamera() since LostAt
    bool HasCameraJumped = false;    // after LostAt; shows that tracking has found its old position
    bool HasOriginChanged = false;
  };

  // True if this movement of the camera is a jump. Also updates _recentVelocity.
  bool DetectJump(const Vector3& movement, float seconds);
  void OnTrackingRecovered(const Vector3& lastMovement, bool isJump);

  Ref<SceneObject> _camera;
  Vector3 _lastCameraPosition{0};  // relative to the session's origin
  double _lastFrameAt = 0;         // monotonic seconds
  double _lastFrameSeconds = 0;    // duration of the last frame
  bool _isTrackingWorking = false;
  std::optional<TrackingLoss> _trackingLoss;
  double _trackedSince = 0, _lastJumpAt = 0;
  Vector3 _sumOfJumps{0};
  Vector3 _recentVelocity{0};  // of the camera, in metres per second, smoothed
};

}  // namespace plom
