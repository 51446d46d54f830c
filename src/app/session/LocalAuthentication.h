// Lets the user prove with the phone's own lock that they may use it.
#pragma once

#include "Component.h"
#include "Describe.h"
#include "ILog.h"

namespace plom {

enum class AuthenticationStatus { Canceled, Succeeded, Failed };
PLOM_DESCRIBE_ENUM(AuthenticationStatus, Canceled, Succeeded, Failed)

class LocalAuthentication : public Component {
 public:
  LocalAuthentication();

  Event<AuthenticationStatus> AuthenticationResult;

  // False when the phone has no lock; otherwise the result follows as an event.
  bool CallAuthenticationWithBiometrics();
  void QuitAuthentication();  // ends the application

 private:
  void OnActionResult(int resultCode);

  LogPtr _log;
};

}  // namespace plom
