// What becomes of all that services are asked for.
#pragma once

namespace plom {

bool IsSignedIn();       // else nobody answers
bool IsSignInRefused();  // he was signed in, and has to do so anew

}  // namespace plom
