#include "SignedIn.h"

#include "ExecutionContext.h"
#include "Identity.h"

namespace plom {

namespace {

IdentityPtr Find(const char* property) {
  const auto session = SessionProperties();
  IdentityPtr identity;
  if (session) session->TryGetProperty(property, identity);
  return identity;
}

}  // namespace

bool IsSignedIn() {
  const IdentityPtr identity = Find("IdentityData");
  return identity && !identity->AccessToken.empty();
}

bool MustSignInAgain() {
  const IdentityPtr refused = Find("RefusedIdentity");
  return refused && refused == Find("IdentityData");
}

std::string CurrentUserId() {
  const IdentityPtr identity = Find("IdentityData");
  return identity ? identity->IdentityId : "";
}

}  // namespace plom
