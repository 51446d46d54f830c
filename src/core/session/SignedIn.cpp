#include "SignedIn.h"

#include "ExecutionContext.h"
#include "Identity.h"

namespace plom {

bool IsSignedIn() {
  const auto session = SessionProperties();
  IdentityPtr identity;
  return session && session->TryGetProperty("IdentityData", identity) && identity && !identity->AccessToken.empty();
}

}  // namespace plom
