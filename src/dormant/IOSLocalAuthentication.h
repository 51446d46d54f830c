// Converts the error codes of an iPhone's screen lock.
#pragma once

#include <string>

#include "ILog.h"
#include "LocalAuthentication.h"

namespace plom {

// The values are those of the phone's system.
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

// Returns the status after this error, or nullopt if the user must authenticate again, with
// LAPolicy::deviceOwnerAuthentication, which accepts the passcode. Logs the reason.
std::optional<AuthenticationStatus> StatusAfter(LAErrorCode error, LAPolicy policy, const std::string& description,
                                                ILog& log);

}  // namespace plom
