// Whether services may be asked for anything: nobody answers a phone without an identity.
#pragma once

namespace plom {

bool IsSignedIn();

}  // namespace plom
