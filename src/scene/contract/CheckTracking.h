// Checks if tracking works before input about the user's position, heading or height is used. The user compares the
// scene with the street. But while tracking is lost, the scene moves with the phone, so this input would be wrong as
// soon as tracking works again.
#pragma once

namespace plom {

// False while tracking does not work, except on phones that do not support it. Also false for up to 3 s after a jump or
// a failed relocalisation, see TrackingWatch::IsReceiverAwaited.
bool IsTrackingUsable();
// If tracking is not usable, shows a warning and returns false. The caller must then ignore the input, and undo what
// the user has moved on the screen.
bool CheckTracking();
// Like CheckTracking(), for input that took some time. Also returns false if tracking was interrupted since its start.
bool CheckTrackingSince(double startMonotonicSeconds);

}  // namespace plom
