#include "LocalAuthentication.h"

#include "LogManager.h"
#include "Phone.h"
#include "System.h"

namespace plom {
namespace {

constexpr int RESULT_OK = -1;
constexpr int REQUEST_CODE_CONFIRM_DEVICE_CREDENTIALS = 1000;
constexpr const char* TITLE_TEXT = "Password";
constexpr const char* AUTHENTICATION_REASON = "Log in to application";
constexpr const char* AUTHENTICATION_REASON_WITH_FINGERPRINT = "Log in to application\nUse fingerprint or enter PIN";

}  // namespace

LocalAuthentication::LocalAuthentication() : _log(LogManager::GetLogger<LocalAuthentication>()) {}

bool LocalAuthentication::CallAuthenticationWithBiometrics() {
  IDeviceCredential& credential = *CurrentPhone().DeviceCredential;
  if (!credential.HasScreenLock()) {
    _log->LogWarning("Authentication failed, because user haven`t any active lock services");
    return false;
  }
  credential.RequestCredential(
      TITLE_TEXT, credential.HasEnrolledFingerprint() ? AUTHENTICATION_REASON_WITH_FINGERPRINT : AUTHENTICATION_REASON,
      REQUEST_CODE_CONFIRM_DEVICE_CREDENTIALS, [self = Ref<LocalAuthentication>(this)](int, int resultCode) {
        if (self) self->OnUnlockResult(resultCode);
      });
  return true;
}

// Handles the result of the phone's lock. RESULT_OK: the user has opened it. All other codes count as cancelled.
void LocalAuthentication::OnUnlockResult(int resultCode) {
  _log->LogInfo("onActionResult  receive action result");
  if (resultCode == RESULT_OK) _wasPhoneUnlocked = true;
  AuthenticationResult.Invoke(resultCode == RESULT_OK ? AuthenticationStatus::Succeeded
                                                      : AuthenticationStatus::Canceled);
}

RoutineOf<bool> LocalAuthentication::RequestUnlock() { return WaitForUnlock(this); }

RoutineOf<bool> LocalAuthentication::WaitForUnlock(LocalAuthentication* authentication) {
  if (!authentication->_wasPhoneUnlocked) {
    const auto hasUnlockResult = std::make_shared<bool>(false);
    const Subscription resultSubscription =
        authentication->AuthenticationResult.Subscribe([=](AuthenticationStatus) { *hasUnlockResult = true; });
    const Until resultReceived{[=] { return *hasUnlockResult; }};
    if (!authentication->CallAuthenticationWithBiometrics()) {
      co_yield true;
      co_return;
    }
    co_yield resultReceived;
  }
  co_yield bool(authentication->_wasPhoneUnlocked);
}

void LocalAuthentication::QuitAuthentication() { CurrentPhone().System->Quit(); }

}  // namespace plom
