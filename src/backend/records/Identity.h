// The signed-in identity. Never log its tokens.
#pragma once

#include <memory>

#include "Json.h"

namespace plom {

enum class DeviceType { Hololens, Editor, Ios, Android };
PLOM_DESCRIBE_ENUM(DeviceType, Hololens, Editor, Ios, Android)

struct IdentityViewModel {
  std::string AccessToken;
  std::string RefreshToken;
  std::string TokenType;
  double ExpiresIn = 0;
  UtcTime Issued{};
  UtcTime Expires{};
  std::string IdentityId;
  std::vector<std::string> Roles;
  std::vector<std::string> CompaniesSlugs;
  JsonMap<std::vector<std::string>> TeamSlugsPerCompany;
  std::string SharedLinkToken;
};
PLOM_DESCRIBE(IdentityViewModel, AccessToken, RefreshToken, TokenType, ExpiresIn, Issued, Expires, IdentityId, Roles,
              CompaniesSlugs, TeamSlugsPerCompany, SharedLinkToken)

// Threads share this object, so it never changes. Each sign-in and each renewal creates a new one.
using IdentityPtr = std::shared_ptr<const IdentityViewModel>;

}  // namespace plom
