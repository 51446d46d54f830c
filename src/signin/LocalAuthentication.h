// Asks the user to open the phone's own lock, for example with a PIN or a fingerprint.
#pragma once

#include "Component.h"
#include "Describe.h"
#include "ILog.h"
#include "Routine.h"

namespace plom {

enum class AuthenticationStatus { Canceled, Succeeded, Failed };
PLOM_DESCRIBE_ENUM(AuthenticationStatus, Canceled, Succeeded, Failed)

class LocalAuthentication : public Component {
 public:
  LocalAuthentication();

  Event<AuthenticationStatus> AuthenticationResult;

  // If the phone has a lock, asks the user to open it, and raises AuthenticationResult later. Otherwise returns false.
  bool CallAuthenticationWithBiometrics();
  // Asks the user to unlock the phone, if this has not been done since the application's start. Yields false if the
  // user cancels. Yields true if the phone has no lock.
  RoutineOf<bool> RequestUnlock();
  void QuitAuthentication();  // ends the application

 private:
  void OnUnlockResult(int resultCode);
  static RoutineOf<bool> WaitForUnlock(LocalAuthentication* authentication);

  bool _wasPhoneUnlocked = false;
  LogPtr _log;
};

}  // namespace plom
