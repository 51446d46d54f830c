// What a sign-in link or code carries. The token never goes to a log.
#pragma once

#include <string>

#include "Describe.h"

namespace plom {

enum class SignInTokenType : std::uint8_t { OneTimeToken, SharedLink };
PLOM_DESCRIBE_ENUM(SignInTokenType, OneTimeToken, SharedLink)

struct SignInTokenData {
  std::string Data;  // the token
  std::string CompanySlug;
  std::string TeamSlug;
  SignInTokenType Type = SignInTokenType::OneTimeToken;

  bool operator==(const SignInTokenData&) const = default;
  bool IsValid() const { return !Data.empty() && !CompanySlug.empty() && !TeamSlug.empty(); }
};

// Without the token.
inline std::string ToText(const SignInTokenData& data) {
  return Format("Token data {0} valid, company slug {1}, team slug {2}", data.IsValid() ? "is" : "isn't",
                data.CompanySlug, data.TeamSlug);
}

}  // namespace plom
