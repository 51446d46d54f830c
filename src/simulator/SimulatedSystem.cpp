/*
 * Answers permission and credential requests, keeps keys and a device id in files, and reports
 * facts about the desktop as those of a phone. Answers go through PostToMainThread() instead of a
 * direct call from the request. Keys and the device id are made when first needed and read back
 * from then on, so they last as long as their files.
 */
#include "SimulatedSystem.h"

#include <sodium.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/utsname.h>
#include <unistd.h>

#include "EngineLog.h"
#include "Files.h"
#include "Guid.h"
#include "Http.h"
#include "MainThread.h"
#include "Text.h"

extern char** environ;

namespace plom {

void SimulatedPermissions::Request(const std::string& permission, std::function<void(bool isGranted)> onAnswer) {
  // The weak pointer only works if a shared_ptr owns this object. Otherwise the lock fails and
  // onAnswer is not called.
  PostToMainThread([weakPermissions = weak_from_this(), permission, onAnswer = std::move(onAnswer)] {
    const auto permissions = weakPermissions.lock();
    if (!permissions) return;  // the phone was destroyed before the user's answer
    const auto permissionAnswer = permissions->_permissionAnswers.find(permission);
    // A permission without a set answer is granted. The answer is looked up here, so one set after
    // Request() but before this runs still counts.
    const bool isGranted = permissionAnswer == permissions->_permissionAnswers.end() || permissionAnswer->second;
    if (isGranted) permissions->_grantedPermissions.insert(permission);
    WriteLog(LogKind::Info, "Phone: permission " + permission + (isGranted ? " granted" : " denied"));
    onAnswer(isGranted);
  });
}

void SimulatedPermissions::OpenSystemSettings() { WriteLog(LogKind::Info, "Phone: system settings opened"); }

void SimulatedPermissions::SetPermissionAnswer(const std::string& permission, bool isGranted) {
  // Must be read before the answer is overwritten. Only a change from refused to granted takes
  // effect at once; a first yes still waits for Request().
  const bool wasRefused = IsPermissionRefused(permission);
  _permissionAnswers[permission] = isGranted;
  if (isGranted && wasRefused)
    _grantedPermissions.insert(permission);  // as if the user had changed it in the system settings
  if (!isGranted) _grantedPermissions.erase(permission);
}

bool SimulatedPermissions::IsPermissionRefused(const std::string& permission) const {
  const auto permissionAnswer = _permissionAnswers.find(permission);
  return permissionAnswer != _permissionAnswers.end() && !permissionAnswer->second;
}

void SimulatedCredential::RequestCredential(const std::string&, const std::string&, int requestCode,
                                            std::function<void(int requestCode, int result)> onResult) {
  // The result is copied at the time of the request, so a later change does not affect a request
  // already made.
  PostToMainThread(
      [requestCode, result = _credentialResult, onResult = std::move(onResult)] { onResult(requestCode, result); });
}

std::string FileKeyStore::Key(std::string_view name) {
  if (!IsPlainFileName(name)) throw std::invalid_argument("A key's name must be a plain word.");
  const std::filesystem::path keyPath = _keyFolder / name;
  if (std::filesystem::exists(keyPath)) {
    std::string key = ReadFile(keyPath);
    // A key of the wrong length is an error and is not replaced, because a new key could not
    // decrypt what the old one encrypted.
    if (key.size() != crypto_secretbox_KEYBYTES) throw std::runtime_error("The key store is damaged.");
    return key;
  }
  std::filesystem::create_directories(_keyFolder);
  chmod(_keyFolder.c_str(), S_IRWXU);
  std::string key(crypto_secretbox_KEYBYTES, '\0');
  // libsodium returns 1 if it was already initialised, so only negative values are failures.
  if (sodium_init() < 0) throw std::runtime_error("The key store cannot make keys.");
  randombytes_buf(key.data(), key.size());
  ReplaceFile(keyPath, key, Readers::Owner);
  return key;
}

std::optional<std::string> SimulatedLinks::TakeStartLink() {
  if (_startLink.empty()) return {};
  // The link is handed out once; later calls return nothing.
  return std::exchange(_startLink, {});
}

SimulatedSystem::SimulatedSystem(std::filesystem::path dataFolder, bool hasDisplay)
    : _dataFolder(std::move(dataFolder)), _hasDisplay(hasDisplay) {
  std::filesystem::create_directories(_dataFolder);
  const auto deviceIdPath = _dataFolder / "device-id";
  if (!std::filesystem::exists(deviceIdPath)) ReplaceFile(deviceIdPath, Guid::New().Text());
  _deviceId = ReadFile(deviceIdPath);
}

std::string SimulatedSystem::OperatingSystem() const {
  utsname systemName{};
  uname(&systemName);
  return std::string(systemName.sysname) + " " + systemName.release;
}

std::string SimulatedSystem::Language() const {
  const char* locale = std::getenv("LANG");  // such as de_DE.UTF-8, or C
  // de_DE.UTF-8 gives "de". C gives "c", which does not have two letters, so the result is "en".
  const std::string language = ToLowerInvariant(Split(locale ? locale : "", '_').front());
  return language.size() == 2 ? language : "en";
}

void SimulatedSystem::SetNetworkReachable(bool isUp) {
  _hasNetwork = isUp;
  SetHttpOffline(!isUp);
}

// Opens a web address. It is passed as a separate argument, so that no shell can run a part of it as a command.
void SimulatedSystem::OpenBrowser(const std::string& address) {
  // The lower-case copy is for the check only. The browser gets the address unchanged, because
  // paths can depend on case.
  const std::string lowerCaseAddress = ToLowerInvariant(address);
  if (!lowerCaseAddress.starts_with("http://") && !lowerCaseAddress.starts_with("https://"))
    throw std::invalid_argument("Only web addresses can be opened in the browser.");
  WriteLog(LogKind::Info, "Phone: a web page is opened");
  // Without a display the call is still checked and logged, but starts no program.
  if (!_hasDisplay) return;
  std::string program = "xdg-open", argument = address;
  // posix_spawnp takes writable strings, hence the local copies, and the list must end with a null
  // pointer.
  char* const arguments[]{program.data(), argument.data(), nullptr};
  pid_t processId;
  if (posix_spawnp(&processId, program.c_str(), nullptr, nullptr, arguments, environ) != 0)
    WriteLog(LogKind::Warning, "Phone: this desktop has no xdg-open, which would show the page.");
}

}  // namespace plom
