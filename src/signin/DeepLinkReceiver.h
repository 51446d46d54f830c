// Takes every link that opens or reaches the application and sorts it: sign-in links and answers of GNSS receivers.
#pragma once

#include "Component.h"
#include "ILog.h"
#include "SignInTokenData.h"

namespace plom {

// The link that started the application arrives in this component's first frame.
class DeepLinkReceiver : public Component {
 public:
  DeepLinkReceiver();

  Event<const SignInTokenData&> SignInTriggered;
  Event<const std::string&> GnssDirectMessageReceived;  // the whole link

  // Sign-in links are remembered, too, for an entry flow that does not listen yet.
  std::vector<SignInTokenData> GetLatestSignInTriggeredEvents();  // oldest first; forgets them
  bool HasUnprocessedSignInTriggeredEvents() const { return !_signInRequestedOldEvents.empty(); }
  void ClearUnprocessedSignInTriggeredEvents() { _signInRequestedOldEvents.clear(); }
  std::optional<SignInTokenData> NewestPendingSignIn() const;
  void Forget(const SignInTokenData& used);  // and those before it

  void OnDeeplink(const std::string& deeplink);

  void OnCreated() override;
  void OnFirstFrame() override;

 private:
  void PlomInternalSchemeHandler(const std::string& deeplink);

  std::vector<SignInTokenData> _signInRequestedOldEvents;
  LogPtr _log;
};

// A value of a link's query as a form encodes it; the key in any case, several values joined by ",". Empty for none.
std::string GetDeeplinkValueByKey(std::string_view deeplink, std::string_view key);

}  // namespace plom
