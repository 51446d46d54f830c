// Receives all links that open the application: sign-in links and messages of GNSS receivers.
#pragma once

#include "Component.h"
#include "ILog.h"
#include "SignInTokenData.h"

namespace plom {

// In its first frame, this component handles the link that started the application.
class DeepLinkReceiver : public Component {
 public:
  DeepLinkReceiver();

  Event<const SignInTokenData&> SignInTriggered;
  Event<const std::string&> GnssDirectMessageReceived;  // the complete link

  // These functions handle stored links. Each sign-in link is stored, because EntryManager may not be listening yet.
  std::vector<SignInTokenData> GetLatestSignInTriggeredEvents();  // the oldest first; deletes the stored links
  bool HasUnprocessedSignInTriggeredEvents() const { return !_signInRequestedOldEvents.empty(); }
  void ClearUnprocessedSignInTriggeredEvents() { _signInRequestedOldEvents.clear(); }
  std::optional<SignInTokenData> NewestPendingSignIn() const;
  void DeletePendingSignIns(const SignInTokenData& usedLink);  // removes this link and all older ones

  void OnDeeplink(const std::string& deeplink);

  void OnCreated() override;
  void OnFirstFrame() override;

 private:
  void PlomInternalSchemeHandler(const std::string& deeplink);

  std::vector<SignInTokenData> _signInRequestedOldEvents;
  LogPtr _log;
};

// Returns the value of a parameter in the link's query, decoded like form data. The key is not case-sensitive. Several
// values of the same parameter are joined by ",". Returns an empty text if there is no value.
std::string GetDeeplinkValueByKey(std::string_view deeplink, std::string_view key);

}  // namespace plom
