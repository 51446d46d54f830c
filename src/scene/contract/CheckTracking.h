// The one door for what a user says of himself: where he stands, where he looks, how high he is. He says it by what he
// sees of the scene. While tracking is lost that goes along with him, and all would be wrong by as much once it is
// back.
#pragma once

namespace plom {

// False while tracking is lost, and after a guess or a jump until the receiver has measured the user's position.
bool IsTrackingUsable();
// False: it does not count, and he was told so. What he has moved on the screen goes back then.
bool CheckTracking();
// The same for what he has said by and by, since so many monotonic seconds.
bool CheckTrackingSince(double monotonicSeconds);

}  // namespace plom
