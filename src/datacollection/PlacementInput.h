// Handles the user's taps and drags on the placement screen in the order in which they arrive. After a jump of tracking
// or a failed relocalisation, the scene may be in the wrong place until the receiver's next fix. Input that needs the
// user's position waits for this fix, 3 s at most. If the fix arrives, the input has the same result as if the position
// had been known at once, even if the user has walked on.
#pragma once

#include <deque>

#include "DialogScreenController.h"

namespace plom {

class PlacementInput : public Component {
 public:
  Ref<DialogScreenController> Dialog;  // while it is open, waiting input stays

  // Calls the action at once if mustWait() returns false and no earlier input is waiting. Otherwise, calls it later,
  // but at most 3 s after the input has arrived. While the dialog is open, no action is called. During the call, the
  // main camera has the pose that it had when the input arrived.
  void Handle(std::function<void()> action, std::function<bool()> mustWait = &IsFixAwaited);
  // Like Handle(), for input that does not need the user's position. It waits only for earlier input.
  void HandleInOrder(std::function<void()> action) {
    Handle(std::move(action), [] { return false; });
  }
  void Clear() { _waitingInputs.clear(); }

  // Only actions may call these functions.

  bool HasWaited() const { return _hasWaited; }
  // When the input arrived, in monotonic seconds. Empty if tracking worked then. Also empty if tracking worked again
  // while the input waited, and the user was still at the same place.
  std::optional<double> TappedWithoutTrackingAt() const { return _tappedWithoutTrackingAt; }
  // False if tracking has started again since the input arrived, because it is then unknown where the user was. But if
  // tracking was already lost when the input arrived, and the user was still there when it worked again, returns true.
  // Does not check if tracking works now.
  bool IsOriginalPositionKnown() const;
  // If the position is not known, or if tracking is not usable now, shows a warning and returns false.
  bool CheckPosition() const;

  void OnEveryFrame() override;
  void OnEndOfFrame() override;
  void OnDisabled() override { Clear(); }

 private:
  struct Input {
    std::function<void()> Action;
    std::function<bool()> MustWait;
    double ReceivedAt;  // monotonic seconds
    // The main camera's pose when the input arrived. If tracking was lost then, and the user is still there when it
    // works again: the pose at this time.
    Vector3 CameraPosition;
    Quaternion CameraRotation;
    bool IsPoseTracked;     // false if tracking did not work when the pose was measured
    double PoseMeasuredAt;  // monotonic seconds
    // TrackingWatch::SumOfJumps() when the pose was measured. Empty until the end of that frame, because a jump is
    // detected after the frame's input.
    std::optional<Vector3> SumOfJumps;
  };
  static bool IsFixAwaited();
  static void UpdatePoseAfterTrackingLoss(Input& input);
  void HandleWaitingInput();
  bool HandleNextInput();  // returns false if no input is ready

  std::deque<Input> _waitingInputs;
  // These members belong to the input whose action was called last.
  double _poseMeasuredAt = 0;  // monotonic seconds
  std::optional<double> _tappedWithoutTrackingAt;
  bool _hasWaited = false;
};

}  // namespace plom
