#include "Session.h"

#include "AppSettings.h"
#include "CompanyLogoProvider.h"
#include "DeepLinkReceiver.h"
#include "ExecutionContext.h"
#include "IdentityManager.h"
#include "LocalAuthentication.h"
#include "Phone.h"
#include "QrCodeDetector.h"
#include "System.h"

namespace plom {

void BuildSession(SceneObject& root) {
  const AppSettings& settings = AppSettings::Instance();
  const auto signInSession = std::make_shared<SignInSession>(SessionProperties());
  const Phone& phone = CurrentPhone();

  auto& companiesManager = root.Add<CompaniesManager>(settings.BackendServerUrl, signInSession);
  root.Add<IdentityManager>(settings.IdentityServerUrl, signInSession,
                            EncryptedXmlSerializer(phone.System->DataFolder(), phone.KeyStore), &companiesManager);
  root.Add<CompanyLogoProvider>(settings.BackendServerUrl, signInSession);
  root.Add<DeepLinkReceiver>();
  root.Add<QrCodeDetector>();
  root.Add<LocalAuthentication>();
}

}  // namespace plom
