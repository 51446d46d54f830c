// Whether tracking knows where the phone is. While it doesn't, the camera's pose means nothing: a receiver may lead the
// camera through the scene then, by moving the origin of its session. Once tracking is back, that goes where everything
// stands as it did before.
#pragma once

#include <optional>

#include "ArSession.h"
#include "Component.h"
#include "Placement.h"
#include "SceneObject.h"

namespace plom {

// Has its frames after whatever places the main camera.
class TrackingWatch : public Component {
 public:
  bool IsWorking() const { return _isWorking; }
  // Nobody may wait for it on a phone that cannot track at all.
  bool IsWorthWaitingFor() const;
  // It has worked before, and does not now.
  bool IsLost() const { return _loss.has_value(); }
  double SecondsLost() const;
  // Since when the camera's way is known without a gap: monotonic seconds.
  double TrackedSince() const { return _knownSince; }
  // The same, and since when it has not leapt: the correctors take no fix from before.
  double SteadySince() const { return std::max(_knownSince, _jumpedAt); }

  // The phone's place as if nothing had leapt. Whoever keeps where it was, to tell how far he has gone since, keeps
  // this.
  Vector3 PositionWithoutJumps() const;

  void ShiftCamera(const Vector3& way);  // only while it is lost

  // True from a guess or a jump until the receiver has measured the user's position: the scene stands aside meanwhile.
  bool IsReceiverAwaited = false;

  // It goes on as if nobody had moved: where things were seen means nothing any more.
  Event<> OriginChanged;
  // It is back and has not found its old place: the camera stays where it was led to, or where the phone has guessed it
  // to be. Until a receiver speaks again, nobody vouches for the place.
  Event<> RelocalisationFailed;
  // It works, and has set its map right: from one frame to the next the camera is elsewhere, so far away in the world,
  // though nobody has moved. What it sees of the street has leapt along, the scene has not.
  Event<const Vector3& /*way*/> Jumped;

  void OnCreated() override;
  void OnFirstFrame() override;
  void OnEveryFrame() override;

 private:
  struct Loss {
    double Since;            // monotonic seconds
    Vector3 From;            // the camera's last place in its session
    float Guessed = 0;       // how far from there the phone has it gone, in metres
    Vector3 Shift{0};        // the way of the session's origin since
    bool HasJumped = false;  // the camera was elsewhere all of a sudden: tracking knows its old place again
    bool HasOriginChanged = false;
  };

  bool IsJump(const Vector3& step, float seconds);
  void EndLoss(const Vector3& lastStep, bool isJump);

  Ref<SceneObject> _camera;
  Vector3 _lastPlace{0};    // of the camera in its session
  double _lastFrame = 0;    // monotonic seconds
  double _frameBefore = 0;  // seconds that it took
  bool _isWorking = false;
  std::optional<Loss> _loss;
  double _knownSince = 0, _jumpedAt = 0;
  Vector3 _jumps{0};     // all leaps together
  Vector3 _velocity{0};  // metres a second, in the last frames
};

}  // namespace plom
