// Where requests to sign in come from besides the sign-in screen: links and the debug menu.
#pragma once

#include <functional>

#include "Event.h"
#include "SignInTokenData.h"

namespace plom {

class IExternalSignInRequestAdapter {
 public:
  virtual ~IExternalSignInRequestAdapter() = default;

  // Listens until the token is gone. Links that arrived while nobody listened come within this call, oldest first,
  // once.
  [[nodiscard]] virtual Subscription OnSignInByTokenRequested(std::function<void(const SignInTokenData&)> handler) = 0;
  virtual bool HasUnprocessedSignIn() const = 0;
  virtual void ClearUnprocessedSignInTriggeredEvents() = 0;

  [[nodiscard]] virtual Subscription OnSignInByDeviceIdRequested(std::function<void()> handler) = 0;
};

}  // namespace plom
