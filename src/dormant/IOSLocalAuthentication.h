// What the answers of an iPhone's lock mean.
#pragma once

#include <string>

#include "ILog.h"
#include "LocalAuthentication.h"

namespace plom {

// As the phone numbers them.
enum class LAPolicy { deviceOwnerAuthenticationWithBiometrics = 1, deviceOwnerAuthentication = 2 };
enum class LAErrorCode {
  authenticationFailed = -1,
  userCancel = -2,
  userFallback = -3,
  systemCancel = -4,
  passcodeNotSet = -5,
  biometryNotAvailable = -6,
  biometryNotEnrolled = -7,
  biometryLockout = -8,
  appCancel = -9,
  invalidContext = -10,
  notInteractive = -1004
};

// None: ask again, with LAPolicy::deviceOwnerAuthentication, which takes the passcode. The log tells the reason.
std::optional<AuthenticationStatus> StatusAfter(LAErrorCode error, LAPolicy policy, const std::string& description,
                                                ILog& log);

}  // namespace plom
