// If the options require it, the user must unlock the phone again before company data are shown, such as by a
// fingerprint.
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
