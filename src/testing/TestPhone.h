// The phone of all tests. Each part does as little as possible, and the test sets its state.
#pragma once

#include <string>

#include "Files.h"
#include "MainThread.h"
#include "Media.h"
#include "Phone.h"
#include "System.h"
#include "TemporaryFolder.h"
#include "TestScreen.h"

namespace plom {

struct TestSystem : ISystem {
  std::string Name = "<unknown>";  // the phone has no name, so DeviceModel() is used instead
  std::string Id = "device-1";
  std::string LanguageCode = "en";
  const TemporaryFolder Folder;
  bool HasNetwork = true;
  bool HasQuit = false;
  std::vector<std::string> OpenedAddresses;  // addresses that were opened in the browser

  std::string DeviceName() const override { return Name; }
  std::string DeviceModel() const override { return "Model 7"; }
  std::string DeviceId() const override { return Id; }
  std::string OperatingSystem() const override { return "Test OS 1"; }
  std::string ApplicationVersion() const override { return "1.2.3"; }
  std::string Language() const override { return LanguageCode; }
  std::filesystem::path DataFolder() const override { return Folder.Path; }
  bool IsNetworkReachable() const override { return HasNetwork; }
  void OpenBrowser(const std::string& address) override { OpenedAddresses.push_back(address); }
  void KeepScreenOn(bool) override {}
  void Vibrate(double) override {}
  void Quit() override { HasQuit = true; }
};

struct TestPermissions : IPermissions {
  bool DoesUserAgree = true;  // the user's answer to all requests for permissions
  std::vector<std::string> GrantedPermissions;
  int RequestCount = 0;
  bool IsGranted(std::string_view permission) const override {
    return std::ranges::count(GrantedPermissions, permission) > 0;
  }
  void Request(const std::string& permission, std::function<void(bool)> onAnswer) override {
    ++RequestCount;
    if (DoesUserAgree) GrantedPermissions.push_back(permission);
    onAnswer(DoesUserAgree);
  }
  void OpenSystemSettings() override {}
};

struct TestKeyStore : IKeyStore {
  std::string StoredKey = std::string(32, 'k');
  std::string Key(std::string_view) override {
    if (StoredKey.empty()) throw std::runtime_error("The key store is damaged.");
    return StoredKey;
  }
};

struct TestLinks : IDeepLinks {
  std::string StartLink;
  std::optional<std::string> TakeStartLink() override {
    return StartLink.empty() ? std::nullopt : std::optional(std::exchange(StartLink, {}));
  }
};

struct TestCameraFeed : ICameraImage {
  CameraFrame CapturedFrame;
  CameraFrame Capture(int) override { return CapturedFrame; }
};

// Writes a short text instead of a video.
struct TestVideoRecorder : IVideoRecorder {
  VideoFormat Format;
  std::vector<double> FrameTimes;
  std::string Failure;  // the error that Finish() reports; empty if the video succeeds
  std::filesystem::path VideoPath;
  void Start(const std::filesystem::path& file, const VideoFormat& format) override {
    VideoPath = file;
    Format = format;
    FrameTimes.clear();
  }
  void AddFrame(const FrameView& frame, double seconds) override {
    if (frame.Width != Format.Width || frame.Height != Format.Height) throw std::invalid_argument("Another size.");
    FrameTimes.push_back(seconds);
  }
  void AddSoundSamples(const std::vector<float>&, double) override {}
  void Finish(std::function<void(const std::string& failure)> onDone) override {
    if (Failure.empty()) ReplaceFile(VideoPath, "film");
    PostToMainThread([onDone = std::move(onDone), failure = Failure] { onDone(failure); });
  }
};

struct TestPhone {
  const std::shared_ptr<TestSystem> System = std::make_shared<TestSystem>();
  const std::shared_ptr<TestScreen> Screen = std::make_shared<TestScreen>();
  const std::shared_ptr<TestPermissions> Permissions = std::make_shared<TestPermissions>();
  const std::shared_ptr<TestKeyStore> KeyStore = std::make_shared<TestKeyStore>();
  const std::shared_ptr<TestLinks> Links = std::make_shared<TestLinks>();
  const std::shared_ptr<TestCameraFeed> CameraFeed = std::make_shared<TestCameraFeed>();
  const std::shared_ptr<TestVideoRecorder> VideoRecorder = std::make_shared<TestVideoRecorder>();

  // Replaces parts of the current phone by the members of this object. Keeps the touch input, which the test's TouchRig
  // has set.
  void Install() const {
    Phone& phone = CurrentPhone();
    phone.CameraImage = CameraFeed;
    phone.VideoRecorder = VideoRecorder;
    phone.Permissions = Permissions;
    phone.KeyStore = KeyStore;
    phone.DeepLinks = Links;
    phone.System = System;
    phone.Screen = Screen;
  }
};

}  // namespace plom
