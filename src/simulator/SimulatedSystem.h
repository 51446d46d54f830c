// Services of the phone's operating system. A script can set their answers.
#pragma once

#include <filesystem>
#include <map>
#include <set>

#include "System.h"

namespace plom {

class SimulatedPermissions : public IPermissions, public std::enable_shared_from_this<SimulatedPermissions> {
 public:
  bool IsGranted(std::string_view permission) const override { return _grantedPermissions.contains(permission); }
  void Request(const std::string& permission, std::function<void(bool isGranted)> onAnswer) override;
  void OpenSystemSettings() override;

  // Sets the answer to all further requests for this permission. The default is to grant them. A refusal also revokes
  // the permission at once. If the answer changes from refused to granted, the permission is granted at once, as if the
  // user had changed it in the system settings.
  void SetPermissionAnswer(const std::string& permission, bool isGranted);
  bool IsPermissionRefused(const std::string& permission) const;

 private:
  std::set<std::string, std::less<>> _grantedPermissions;
  std::map<std::string, bool> _permissionAnswers;
};

class SimulatedCredential : public IDeviceCredential {
 public:
  bool HasScreenLock() const override { return true; }
  bool HasEnrolledFingerprint() const override { return true; }
  void RequestCredential(const std::string& title, const std::string& description, int requestCode,
                         std::function<void(int requestCode, int result)> onResult) override;
  void SetCredentialResult(int result) { _credentialResult = result; }

 private:
  int _credentialResult = -1;
};

// Stores keys in files that only the current user can read.
class FileKeyStore : public IKeyStore {
 public:
  explicit FileKeyStore(std::filesystem::path folder) : _keyFolder(std::move(folder)) {}
  std::string Key(std::string_view name) override;

 private:
  std::filesystem::path _keyFolder;
};

class SimulatedLinks : public IDeepLinks {
 public:
  explicit SimulatedLinks(std::string startLink) : _startLink(std::move(startLink)) {}
  std::optional<std::string> TakeStartLink() override;

 private:
  std::string _startLink;
};

class SimulatedSystem : public ISystem {
 public:
  SimulatedSystem(std::filesystem::path dataFolder, bool hasDisplay);

  std::string DeviceName() const override { return "Desk phone"; }
  std::string DeviceModel() const override { return "Simulated phone"; }
  std::string DeviceId() const override { return _deviceId; }
  std::string OperatingSystem() const override;
  std::string ApplicationVersion() const override { return "1.0.0"; }
  std::string Language() const override;
  std::filesystem::path DataFolder() const override { return _dataFolder; }
  bool IsNetworkReachable() const override { return _hasNetwork; }
  void OpenBrowser(const std::string& address) override;
  void KeepScreenOn(bool) override {}
  void Vibrate(double) override {}
  void Quit() override { _hasQuit = true; }

  void SetNetworkReachable(bool isUp);
  bool HasQuit() const { return _hasQuit; }

 private:
  std::filesystem::path _dataFolder;
  std::string _deviceId;
  bool _hasDisplay;
  bool _hasNetwork = true;
  bool _hasQuit = false;
};

}  // namespace plom
