// Converts the error codes of an iPhone's screen lock to AuthenticationStatus.
#pragma once

#include <string>

#include "ILog.h"
#include "LocalAuthentication.h"

namespace plom {

// The phone's operating system defines these numbers.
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

// Returns the status that results from the error, and logs the error if its code is known. Returns nullopt if the user
// can still enter the passcode: in this case, authenticate again with LAPolicy::deviceOwnerAuthentication.
std::optional<AuthenticationStatus> StatusAfterError(LAErrorCode error, LAPolicy policy, const std::string& description,
                                                     ILog& log);

}  // namespace plom
