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
  const std::string content = ReadFile(System->Folder / "key%2F.xml");
  EXPECT_EQ(content.find("secret"), std::string::npos);
  storage.Remove("key%2F");
  EXPECT_EQ(storage.Load("key%2F"), std::nullopt);
  storage.Remove("key%2F");
  EXPECT_EQ(Rig->LogCount("does not exist!"), 2);
  EXPECT_THROW(storage.Save("../key", "x"), std::invalid_argument);
}

TEST_F(SessionTest, IgnoresDamagedAndForeignFiles) {
  const EncryptedXmlSerializer storage(System->Folder.Path, KeyStore);
  storage.Save("good", "secret");
  const std::string validFile = ReadFile(System->Folder / "good.xml");
  std::string changedFile = validFile;
  changedFile[validFile.size() / 2] ^= 1;
  struct Case {
    const char* Name;
    std::string Content;
    std::optional<std::string> Text;
  };
  for (const Case& stored :
       std::vector<Case>{{"a plain document of an earlier version",
                          "\xEF\xBB\xBF<?xml version=\"1.0\"?>\r\n<string>a&lt;&#x41;</string>", "a<A"},
                         {"another type", "<?xml version=\"1.0\"?><int>5</int>", {}},
                         {"an unfinished document", "<string>abc", {}},
                         {"a wrong entity", "<string>a&nbsp;</string>", {}},
                         {"nothing", "", {}},
                         {"changed", changedFile, {}},
                         {"cut", validFile.substr(0, 20), {}},
                         {"the file of another key", validFile, {}}}) {
    ReplaceFile(System->Folder / "other.xml", stored.Content);
    EXPECT_EQ(storage.Load("other"), stored.Text) << stored.Name;
  }
}

TEST_F(SessionTest, DecodesLinkParametersLikeFormData) {
  auto& receiver = SingletonOf<DeepLinkReceiver>();
  std::vector<std::string> directMessages;
  const auto listening =
      receiver.GnssDirectMessageReceived.Subscribe([&](const std::string& link) { directMessages.push_back(link); });
  struct Case {
    const char* Link;
    std::string Read;
  };
  for (const auto& [link, read] : std::vector<Case>{
           {"dranokplom://any/path?action=sharedlink&token=T&company-slug=C&team-slug=S", "T C S SharedLink"},
           {"DRANOKPLOM:?Token=a+b%2B%C3%A9&TOKEN=2&action=SharedLink#token=3", "a b+é,2   OneTimeToken"},
           {"dranokplom://open", "   OneTimeToken"},
           {"dranokplom://open&token=T", "   OneTimeToken"},
           {"https://open?token=T", ""},
           {"no link?token=T", ""},
           {"", ""}}) {
    receiver.OnDeeplink(link);
    std::string text;
    for (const SignInTokenData& data : receiver.GetLatestSignInTriggeredEvents())
      text = Join({data.Data, data.CompanySlug, data.TeamSlug, ToText(data.Type)}, " ");
    EXPECT_EQ(text, read) << link;
  }
  receiver.OnDeeplink("Com.Dranok.Plom://x?message=1#2");
  EXPECT_EQ(directMessages, std::vector<std::string>{"Com.Dranok.Plom://x?message=1#2"});
  EXPECT_EQ(Rig->LogCount("token="), 0);
  EXPECT_EQ(Rig->LogCount("message="), 0);
}

TEST_F(SessionTest, StoresLinkThatStartedApplication) {
  Links->StartLink = "dranokplom://open?token=demo&company-slug=acme&team-slug=north";
  StartApplication();
  EXPECT_EQ(SingletonOf<DeepLinkReceiver>().GetLatestSignInTriggeredEvents().size(), 1u);
}

TEST_F(SessionTest, CancelEndsQrCodeScan) {
  auto& detector = SingletonOf<QrCodeDetector>();
  auto scanning = AsTask(detector.ScanQrCodeWithRetry());
  RunCoroutine(scanning, detector);
  Rig->Wait(25);  // longer than the first attempt to find a code
  EXPECT_EQ(Rig->LogCount("Retry QR code scanning."), 1);
  EXPECT_TRUE(FindObject("QrCodeFrame"));
  detector.CancelQrCodeScanning();
  EXPECT_FALSE(FindObject("QrCodeFrame"));
  ASSERT_TRUE(Rig->RunUntil([&] { return scanning.IsCompleted(); }, 1));
  EXPECT_EQ(scanning.Result(), "");
}

struct FakePermissions : IPermissions {
  std::set<std::string, std::less<>> Granted, Refused;
  std::string LastRequested;
  std::function<void(bool)> Answer;
  bool IsGranted(std::string_view permission) const override { return Granted.contains(permission); }
  void Request(const std::string& permission, std::function<void(bool)> onAnswer) override {
    LastRequested = permission;
    Answer = std::move(onAnswer);
  }
  void OpenSystemSettings() override {}
};

TEST_F(SessionTest, RequestsPermissionsOneByOne) {
  const auto phonePermissions = std::make_shared<FakePermissions>();
  CurrentPhone().Permissions = phonePermissions;
  phonePermissions->Granted = {MobilePermissions::CAMERA};
  const PermissionsManager permissions;
  auto& host = SingletonOf<CompaniesManager>();
  const auto asking = AsTask(permissions.RequestPermissions(
      {MobilePermissions::EXTERNAL_STORAGE_WRITE, MobilePermissions::CAMERA, MobilePermissions::LOCATION}));
  RunCoroutine(asking, host);
  Rig->RunFrames(5);
  EXPECT_EQ(phonePermissions->LastRequested, MobilePermissions::EXTERNAL_STORAGE_WRITE);
  phonePermissions->Answer(false);
  Rig->RunFrames(5);
  EXPECT_EQ(phonePermissions->LastRequested, MobilePermissions::LOCATION);
  EXPECT_FALSE(asking.IsCompleted());
  EXPECT_FALSE(permissions.IsImportantPermissionsGranted());
  phonePermissions->Granted.insert(MobilePermissions::LOCATION);
  phonePermissions->Answer(true);
  Rig->RunFrames(2);
  EXPECT_TRUE(asking.IsCompleted());
  EXPECT_TRUE(permissions.IsImportantPermissionsGranted());

  bool isGranted = false;
  host.StartRoutine(
      permissions.RequestPermission(MobilePermissions::CAMERA, [&](auto&, bool granted) { isGranted = granted; }));
  EXPECT_TRUE(isGranted);  // the callback is called at once
}

TEST_F(SessionTest, PermissionScreenFollowsOrientation) {
  const auto object = Instantiate(&BuildPermissionScreen, "Permissions");
  auto& screen = *object->Get<PermissionScreenController>();
  bool isClosed = false;
  const auto listening = screen.OnPermissionScreenClose.Subscribe([&] { isClosed = true; });
  Rig->RunFrames(2);
  EXPECT_TRUE(screen.PortraitView->IsActive());
  EXPECT_FALSE(screen.PortraitCloseButton->Object().IsActive());
  Screen->Now = ScreenOrientation::LandscapeLeft;
  Rig->Wait(0.4);
  EXPECT_FALSE(screen.PortraitView->IsActive());
  EXPECT_TRUE(screen.LandscapeView->IsActive());
  EXPECT_EQ(screen.LandscapePermissionsEnableText->Text().find("\n\n"), std::string::npos);
  screen.ShowCloseButton();
  screen.LandscapeCloseButton->Click();
  EXPECT_TRUE(isClosed);
  EXPECT_FALSE(object);
}

struct FakeCredential : IDeviceCredential {
  bool HasLock = true, HasFingerprint = false;
  std::string Description;
  std::function<void(int, int)> Answer;
  bool IsSecured() const override { return HasLock; }
  bool HasEnrolledFingerprint() const override { return HasFingerprint; }
  void Confirm(const std::string&, const std::string& description, int,
               std::function<void(int, int)> onResult) override {
    Description = description;
    Answer = std::move(onResult);
  }
};

TEST_F(SessionTest, ReportsIfUserUnlockedPhone) {
  const auto credential = std::make_shared<FakeCredential>();
  CurrentPhone().Credential = credential;
  auto& authentication = SingletonOf<LocalAuthentication>();
  std::string results;
  const auto listening = authentication.AuthenticationResult.Subscribe(
      [&](AuthenticationStatus status) { results += ToText(status) + " "; });
  for (const int result : {-1, 0, 1}) {
    EXPECT_TRUE(authentication.CallAuthenticationWithBiometrics());
    credential->Answer(1000, result);
  }
  EXPECT_EQ(results, "Succeeded Canceled Canceled ");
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
