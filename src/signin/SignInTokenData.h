// Data of a sign-in link or QR code. Do not log any value before the sign-in has succeeded, because in a damaged link,
// the token may be part of another value.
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

}  // namespace plom
