// The user's sign-in state. Requests to the organisation's servers need a signed-in user.
#pragma once

#include <string>

namespace plom {

bool IsSignedIn();
bool MustSignInAgain();       // true if the server has refused the user's current identity
std::string CurrentUserId();  // the user's id in the organisation. Empty if nobody is signed in

}  // namespace plom
