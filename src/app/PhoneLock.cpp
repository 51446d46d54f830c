/*
 * Asks the phone to authenticate the user and turns the outcome into an event for the main scene.
 * CheckDeviceAuthentication() subscribes to the result and starts the request,
 * OnAuthResultReceived() chooses the event, and ExitFromAuthentication() ends the subscription.
 */
#include "PhoneLock.h"

#include "ExecutionContext.h"
#include "IdentityManager.h"
#include "MobileMainSceneManager.h"
#include "Scene.h"

namespace plom {

void PhoneLock::CheckDeviceAuthentication() {
  if (!Main().CurrentOptions().IsLocalAuthenticationEnabled) return TriggerEvent(MainSceneEvent::Authenticated);
  // Subscribes before the request starts, so that a result delivered during the call is not lost.
  SingletonOf<LocalAuthentication>().AuthenticationResult.AddListener(this, &PhoneLock::OnAuthResultReceived);
  if (SingletonOf<LocalAuthentication>().CallAuthenticationWithBiometrics()) return;
  _log->LogWarning("Device haven`t any active authentication policies");
  TriggerEvent(MainSceneEvent::Authenticated);
}

void PhoneLock::OnAuthResultReceived(AuthenticationStatus status) {
  // Canceling with two companies triggers AuthenticationCanceled; with exactly one, on a device
  // that is no SuperDevice, it quits like a failure.
  const bool hasSingleCompany =
      SingletonOf<IdentityManager>().GetDeviceRole() != DeviceRole::SuperDevice &&
      ExecutionContext::Instance().GetProperty<std::vector<CompanyPtr>>("DeviceCompanies").size() == 1;
  if (status == AuthenticationStatus::Succeeded)
    TriggerEvent(MainSceneEvent::Authenticated);
  else if (status == AuthenticationStatus::Canceled && !hasSingleCompany)
    TriggerEvent(MainSceneEvent::AuthenticationCanceled);
  else
    SingletonOf<LocalAuthentication>().QuitAuthentication();
}

void PhoneLock::ExitFromAuthentication() {
  SingletonOf<LocalAuthentication>().AuthenticationResult.RemoveListener(this, &PhoneLock::OnAuthResultReceived);
}

}  // namespace plom
