// Asks, where the options want it, for the phone's own lock before anything of the company is shown.
#pragma once

#include "LocalAuthentication.h"
#include "MainScenePart.h"

namespace plom {

class PhoneLock : public MainScenePart {
 public:
  void CheckDeviceAuthentication();
  void ExitFromAuthentication();

 private:
  void OnAuthResultReceived(AuthenticationStatus status);
};

}  // namespace plom
