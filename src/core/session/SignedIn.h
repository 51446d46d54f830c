// What becomes of all that services are asked for.
#pragma once

#include <string>

namespace plom {

bool IsSignedIn();            // else nobody answers
bool MustSignInAgain();       // he was signed in, and has to do so anew
std::string CurrentUserId();  // his id with the organisation; empty while nobody is signed in

}  // namespace plom
