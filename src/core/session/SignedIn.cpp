/*
 * Reads the sign-in state from two identities in the session properties, looking them up again on
 * each call.
 */
#include "SignedIn.h"

#include "ExecutionContext.h"
#include "Identity.h"

namespace plom {

namespace {

IdentityPtr FindIdentity(const char* property) {
  const auto sessionProperties = SessionProperties();
  IdentityPtr identity;
  if (sessionProperties) sessionProperties->TryGetProperty(property, identity);
  return identity;
}

}  // namespace

bool IsSignedIn() {
  const IdentityPtr identity = FindIdentity("IdentityData");
  return identity && !identity->AccessToken.empty();
}

bool MustSignInAgain() {
  const IdentityPtr refusedIdentity = FindIdentity("RefusedIdentity");
  // Compares the identity pointers, so a new identity object ends the refusal. Without the first
  // check, two missing identities would count as equal.
  return refusedIdentity && refusedIdentity == FindIdentity("IdentityData");
}

std::string CurrentUserId() {
  const IdentityPtr identity = FindIdentity("IdentityData");
  return identity ? identity->IdentityId : "";
}

}  // namespace plom
