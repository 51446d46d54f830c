// If the options require it, the user must unlock the phone again, for example by a fingerprint, before any data of the
// company are shown.
#pragma once

#include "LocalAuthentication.h"
#include "MainScenePart.h"

namespace plom {

class PhoneLock : public MainScenePart {
 public:
  void CheckDeviceAuthentication();
  void ExitFromAuthentication();  // ignores the result if the phone is unlocked later

 private:
  void OnAuthResultReceived(AuthenticationStatus status);
};

}  // namespace plom
