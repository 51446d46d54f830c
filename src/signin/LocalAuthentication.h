// Lets the user prove with the phone's own lock that they may use it.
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

  // False when the phone has no lock; otherwise the result follows as an event.
  bool CallAuthenticationWithBiometrics();
  // Yields whether the lock is open: it has been opened since the application was started, or is now, or there is none.
  RoutineOf<bool> RequestUnlock();
  void QuitAuthentication();  // ends the application

 private:
  void OnActionResult(int resultCode);
  static RoutineOf<bool> AskForLock(LocalAuthentication* authentication);

  bool _hasBeenOpened = false;
  LogPtr _log;
};

}  // namespace plom
