/*
 * Looks up an error code in a table that gives the log text, the log level and the resulting
 * status. StatusAfterError logs the matching entry and then chooses the result from the entry and
 * the policy that was in use. An entry without a status leads to the passcode only if the attempt
 * used biometrics alone. A code outside the table counts as canceled.
 */
#include "IOSLocalAuthentication.h"

namespace plom {
namespace {

constexpr auto CANCELED = AuthenticationStatus::Canceled, SUCCEEDED = AuthenticationStatus::Succeeded,
               FAILED = AuthenticationStatus::Failed;

struct ErrorMeaning {
  LAErrorCode Error;
  bool IsLoggedAsError;  // false: logged as a warning
  const char* LogText;
  bool HasDescription;
  std::optional<AuthenticationStatus> Status;  // nullopt: the user can still try the passcode
};

// Each code should have one entry only: after a match that doesn't return, the search goes on, so
// a second entry would be logged too.
constexpr ErrorMeaning ERROR_MEANINGS[]{
    {LAErrorCode::authenticationFailed, true, "The user failed to provide valid credentials.", true, FAILED},
    {LAErrorCode::userCancel, false, "The user tapped the cancel button in the authentication dialog.", false,
     CANCELED},
    {LAErrorCode::userFallback,
     true,
     "The user tapped the fallback button in the authentication dialog, but no fallback is available for the "
     "authentication policy.",
     true,
     {}},
    {LAErrorCode::systemCancel, false, "The system canceled authentication.", true, CANCELED},
    {LAErrorCode::passcodeNotSet, false, "A passcode isn’t set on the device.", false, SUCCEEDED},
    {LAErrorCode::biometryNotAvailable, true, "Biometry is not available on the device.", true, {}},
    {LAErrorCode::biometryNotEnrolled, false, "The user has no enrolled biometric identities.", false, {}},
    {LAErrorCode::biometryLockout, false, "Biometry is locked because there were too many failed attempts.", false, {}},
    {LAErrorCode::appCancel, true, "The app canceled authentication.", true, FAILED},
    {LAErrorCode::invalidContext, true, "The context was previously invalidated.", true, FAILED},
    {LAErrorCode::notInteractive, true, "Displaying the required authentication user interface is forbidden.", true,
     FAILED}};

}  // namespace

std::optional<AuthenticationStatus> StatusAfterError(LAErrorCode error, LAPolicy policy, const std::string& description,
                                                     ILog& log) {
  for (const ErrorMeaning& errorMeaning : ERROR_MEANINGS) {
    if (errorMeaning.Error != error) continue;
    // Only some entries append the description that the caller passed in.
    const std::string logText =
        errorMeaning.LogText + (errorMeaning.HasDescription ? " DESCRIPTION: " + description : "");
    errorMeaning.IsLoggedAsError ? log.LogError(logText) : log.LogWarning(logText);
    // For example, biometryLockout has no status: with the biometrics policy the result is
    // nullopt, with deviceOwnerAuthentication the loop ends and the result is CANCELED. An entry
    // with a status, such as authenticationFailed, gives the same result for both policies.
    if (errorMeaning.Status || policy == LAPolicy::deviceOwnerAuthenticationWithBiometrics) return errorMeaning.Status;
  }
  return CANCELED;  // the error is unknown, or the user could already enter the passcode
}

}  // namespace plom
