// Receives sign-in requests that do not come from the sign-in screen: links and the debug menu.
#pragma once

#include <functional>

#include "Event.h"
#include "SignInTokenData.h"

namespace plom {

class IExternalSignInRequestAdapter {
 public:
  virtual ~IExternalSignInRequestAdapter() = default;

  // Calls the handler for each sign-in link until the subscription is destroyed. Before this function returns, also
  // passes all stored links to the handler, the oldest first, and deletes them from the store.
  [[nodiscard]] virtual Subscription OnSignInByTokenRequested(std::function<void(const SignInTokenData&)> handler) = 0;
  virtual bool HasUnprocessedSignIn() const = 0;
  virtual void ClearUnprocessedSignInTriggeredEvents() = 0;

  [[nodiscard]] virtual Subscription OnSignInByDeviceIdRequested(std::function<void()> handler) = 0;
};

}  // namespace plom
