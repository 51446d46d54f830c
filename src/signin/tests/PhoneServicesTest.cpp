#include "EncryptedXmlSerializer.h"
#include "LocalAuthentication.h"
#include "PermissionScreenController.h"
#include "PermissionsManager.h"
#include "SessionRig.h"

namespace plom {
namespace {

TEST_F(SessionTest, StoresSecretsEncrypted) {
  const EncryptedXmlSerializer storage(System->Folder.Path, KeyStore);
  for (const std::string text : {"refresh", "", "a<b>&c;\"'", "Wärme \r\n\t 日本", "\x01\x1f"}) {
    storage.Save("key%2F", text);
    EXPECT_EQ(storage.Load("key%2F"), text);
  }
  storage.Save("key%2F", "secret");
  const std::string fileContent = ReadFile(System->Folder / "key%2F.xml");
  EXPECT_EQ(fileContent.find("secret"), std::string::npos);
  storage.Remove("key%2F");
  EXPECT_EQ(storage.Load("key%2F"), std::nullopt);
  storage.Remove("key%2F");
  EXPECT_EQ(Rig->LogCount("does not exist!"), 2);
  EXPECT_THROW(storage.Save("../key", "x"), std::invalid_argument);
}

TEST_F(SessionTest, IgnoresDamagedAndForeignFiles) {
  const EncryptedXmlSerializer storage(System->Folder.Path, KeyStore);
  storage.Save("good", "secret");
  const std::string validFileContent = ReadFile(System->Folder / "good.xml");
  std::string changedFileContent = validFileContent;
  changedFileContent[validFileContent.size() / 2] ^= 1;
  struct Case {
    const char* Name;
    std::string FileContent;
    std::optional<std::string> ExpectedText;
  };
  for (const Case& storedFile :
       std::vector<Case>{{"a plain document of an earlier version",
                          "\xEF\xBB\xBF<?xml version=\"1.0\"?>\r\n<string>a&lt;&#x41;</string>", "a<A"},
                         {"another type", "<?xml version=\"1.0\"?><int>5</int>", {}},
                         {"an unfinished document", "<string>abc", {}},
                         {"a wrong entity", "<string>a&nbsp;</string>", {}},
                         {"nothing", "", {}},
                         {"changed", changedFileContent, {}},
                         {"cut", validFileContent.substr(0, 20), {}},
                         {"the file of another key", validFileContent, {}}}) {
    ReplaceFile(System->Folder / "other.xml", storedFile.FileContent);
    EXPECT_EQ(storage.Load("other"), storedFile.ExpectedText) << storedFile.Name;
  }
}

TEST_F(SessionTest, DecodesLinkParametersLikeFormData) {
  auto& linkReceiver = SingletonOf<DeepLinkReceiver>();
  std::vector<std::string> gnssDirectMessages;
  const auto messageSubscription = linkReceiver.GnssDirectMessageReceived.Subscribe(
      [&](const std::string& link) { gnssDirectMessages.push_back(link); });
  struct Case {
    const char* Link;
    std::string ExpectedData;
  };
  for (const auto& [link, expectedData] : std::vector<Case>{
           {"dranokplom://any/path?action=sharedlink&token=T&company-slug=C&team-slug=S", "T C S SharedLink"},
           {"DRANOKPLOM:?Token=a+b%2B%C3%A9&TOKEN=2&action=SharedLink#token=3", "a b+é,2   OneTimeToken"},
           {"dranokplom://open", "   OneTimeToken"},
           {"dranokplom://open&token=T", "   OneTimeToken"},
           {"https://open?token=T", ""},
           {"no link?token=T", ""},
           {"", ""}}) {
    linkReceiver.OnDeeplink(link);
    std::string receivedData;
    for (const SignInTokenData& tokenData : linkReceiver.GetLatestSignInTriggeredEvents())
      receivedData = Join({tokenData.Data, tokenData.CompanySlug, tokenData.TeamSlug, ToText(tokenData.Type)}, " ");
    EXPECT_EQ(receivedData, expectedData) << link;
  }
  linkReceiver.OnDeeplink("Com.Dranok.Plom://x?message=1#2");
  EXPECT_EQ(gnssDirectMessages, std::vector<std::string>{"Com.Dranok.Plom://x?message=1#2"});
  EXPECT_EQ(Rig->LogCount("token="), 0);
  EXPECT_EQ(Rig->LogCount("message="), 0);
}

TEST_F(SessionTest, StoresLinkThatStartedApplication) {
  Links->StartLink = "dranokplom://open?token=demo&company-slug=acme&team-slug=north";
  StartApplication();
  EXPECT_EQ(SingletonOf<DeepLinkReceiver>().GetLatestSignInTriggeredEvents().size(), 1u);
}

TEST_F(SessionTest, CancelEndsQrCodeScan) {
  auto& qrCodeDetector = SingletonOf<QrCodeDetector>();
  auto scanTask = AsTask(qrCodeDetector.ScanQrCodeWithRetry());
  RunCoroutine(scanTask, qrCodeDetector);
  Rig->Wait(25);  // longer than the first attempt to find a code
  EXPECT_EQ(Rig->LogCount("Retry QR code scanning."), 1);
  EXPECT_TRUE(FindObject("QrCodeFrame"));
  qrCodeDetector.CancelQrCodeScanning();
  EXPECT_FALSE(FindObject("QrCodeFrame"));
  ASSERT_TRUE(Rig->RunUntil([&] { return scanTask.IsCompleted(); }, 1));
  EXPECT_EQ(scanTask.Result(), "");
}

struct FakePermissions : IPermissions {
  std::set<std::string, std::less<>> GrantedPermissions;
  std::string LastRequestedPermission;
  std::function<void(bool)> Answer;
  bool IsGranted(std::string_view permission) const override { return GrantedPermissions.contains(permission); }
  void Request(const std::string& permission, std::function<void(bool)> onAnswer) override {
    LastRequestedPermission = permission;
    Answer = std::move(onAnswer);
  }
  void OpenSystemSettings() override {}
};

TEST_F(SessionTest, RequestsPermissionsOneByOne) {
  const auto phonePermissions = std::make_shared<FakePermissions>();
  CurrentPhone().Permissions = phonePermissions;
  phonePermissions->GrantedPermissions = {MobilePermissions::CAMERA};
  const PermissionsManager permissionsManager;
  auto& routineHost = SingletonOf<CompaniesManager>();
  const auto requestTask = AsTask(permissionsManager.RequestPermissions(
      {MobilePermissions::EXTERNAL_STORAGE_WRITE, MobilePermissions::CAMERA, MobilePermissions::LOCATION}));
  RunCoroutine(requestTask, routineHost);
  Rig->RunFrames(5);
  EXPECT_EQ(phonePermissions->LastRequestedPermission, MobilePermissions::EXTERNAL_STORAGE_WRITE);
  phonePermissions->Answer(false);
  Rig->RunFrames(5);
  EXPECT_EQ(phonePermissions->LastRequestedPermission, MobilePermissions::LOCATION);
  EXPECT_FALSE(requestTask.IsCompleted());
  EXPECT_FALSE(permissionsManager.IsImportantPermissionsGranted());
  phonePermissions->GrantedPermissions.insert(MobilePermissions::LOCATION);
  phonePermissions->Answer(true);
  Rig->RunFrames(2);
  EXPECT_TRUE(requestTask.IsCompleted());
  EXPECT_TRUE(permissionsManager.IsImportantPermissionsGranted());

  bool isCameraGranted = false;
  routineHost.StartRoutine(permissionsManager.RequestPermission(
      MobilePermissions::CAMERA, [&](auto&, bool granted) { isCameraGranted = granted; }));
  EXPECT_TRUE(isCameraGranted);  // the callback is called at once
}

TEST_F(SessionTest, PermissionScreenFollowsOrientation) {
  const auto screenObject = Instantiate(&BuildPermissionScreen, "Permissions");
  auto& permissionScreen = *screenObject->Get<PermissionScreenController>();
  bool isScreenClosed = false;
  const auto closeSubscription = permissionScreen.OnPermissionScreenClose.Subscribe([&] { isScreenClosed = true; });
  Rig->RunFrames(2);
  EXPECT_TRUE(permissionScreen.PortraitView->IsActive());
  EXPECT_FALSE(permissionScreen.PortraitCloseButton->Object().IsActive());
  Screen->CurrentOrientation = ScreenOrientation::LandscapeLeft;
  Rig->Wait(0.4);
  EXPECT_FALSE(permissionScreen.PortraitView->IsActive());
  EXPECT_TRUE(permissionScreen.LandscapeView->IsActive());
  EXPECT_EQ(permissionScreen.LandscapeInstructions->Text().find("\n\n"), std::string::npos);
  permissionScreen.ShowCloseButton();
  permissionScreen.LandscapeCloseButton->Click();
  EXPECT_TRUE(isScreenClosed);
  EXPECT_FALSE(screenObject);
}

struct FakeCredential : IDeviceCredential {
  bool HasLock = true, HasFingerprint = false;
  std::string Description;
  std::function<void(int, int)> Answer;
  bool HasScreenLock() const override { return HasLock; }
  bool HasEnrolledFingerprint() const override { return HasFingerprint; }
  void RequestCredential(const std::string&, const std::string& description, int,
                         std::function<void(int, int)> onResult) override {
    Description = description;
    Answer = std::move(onResult);
  }
};

TEST_F(SessionTest, ReportsWhetherUserUnlockedPhone) {
  const auto credential = std::make_shared<FakeCredential>();
  CurrentPhone().DeviceCredential = credential;
  auto& authentication = SingletonOf<LocalAuthentication>();
  std::string statuses;
  const auto resultSubscription = authentication.AuthenticationResult.Subscribe(
      [&](AuthenticationStatus status) { statuses += ToText(status) + " "; });
  for (const int resultCode : {-1, 0, 1}) {
    EXPECT_TRUE(authentication.CallAuthenticationWithBiometrics());
    credential->Answer(1000, resultCode);
  }
  EXPECT_EQ(statuses, "Succeeded Canceled Canceled ");
  EXPECT_EQ(credential->Description, "Log in to application");
  credential->HasFingerprint = true;
  authentication.CallAuthenticationWithBiometrics();
  EXPECT_EQ(credential->Description, "Log in to application\nUse fingerprint or enter PIN");
  credential->HasLock = false;
  EXPECT_FALSE(authentication.CallAuthenticationWithBiometrics());
  authentication.QuitAuthentication();
  EXPECT_TRUE(System->HasQuit);
}

}  // namespace
}  // namespace plom
