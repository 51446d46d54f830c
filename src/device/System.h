// Services of the phone's operating system: permissions, screen lock, keys, links and others.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "Event.h"

namespace plom {

// Names of the permissions: "CAMERA", "ACCESS_FINE_LOCATION", "RECORD_AUDIO", "WRITE_EXTERNAL_STORAGE",
// "READ_EXTERNAL_STORAGE". The application needs the precise location. Some systems grant the precise location only if
// the approximate one is requested too.
class IPermissions {
 public:
  virtual ~IPermissions() = default;
  virtual bool IsGranted(std::string_view permission) const = 0;
  // Requests a permission by the system's dialog, if the system still shows this dialog. Calls onAnswer in a later
  // frame.
  virtual void Request(const std::string& permission, std::function<void(bool isGranted)> onAnswer) = 0;
  virtual void OpenSystemSettings() = 0;
};

// Checks that the phone's owner is using it: a dialog of the system asks for the PIN, pattern, password or fingerprint
// of the lock screen. The result is -1 if the user has entered the right one.
class IDeviceCredential {
 public:
  virtual ~IDeviceCredential() = default;
  virtual bool HasScreenLock() const = 0;  // true if a PIN, pattern or password is set
  virtual bool HasEnrolledFingerprint() const = 0;
  virtual void RequestCredential(const std::string& title, const std::string& description, int requestCode,
                                 std::function<void(int requestCode, int result)> onResult) = 0;
};

// Stores encryption keys that only this application on this phone can use.
class IKeyStore {
 public:
  virtual ~IKeyStore() = default;
  // Returns the key with this name: 32 random bytes, which are created at the first call and stay the same. Throws an
  // exception with a readable text if the key store cannot be read.
  virtual std::string Key(std::string_view name) = 0;
};

class IDeepLinks {
 public:
  virtual ~IDeepLinks() = default;
  // The first call returns the link that started the application, if any. All later calls return std::nullopt.
  virtual std::optional<std::string> TakeStartLink() = 0;
  Event<const std::string&> LinkReceived;
};

class ISystem {
 public:
  virtual ~ISystem() = default;
  virtual std::string DeviceName() const = 0;  // may be "<unknown>"
  virtual std::string DeviceModel() const = 0;
  virtual std::string DeviceId() const = 0;  // unique, never changes
  virtual std::string OperatingSystem() const = 0;
  virtual std::string ApplicationVersion() const = 0;
  virtual std::string Language() const = 0;  // two letters
  virtual std::filesystem::path DataFolder() const = 0;
  virtual bool IsNetworkReachable() const = 0;
  // Opens an http or https address in the browser. Throws for all other addresses.
  virtual void OpenBrowser(const std::string& address) = 0;
  virtual void KeepScreenOn(bool on) = 0;
  virtual void Vibrate(double seconds) = 0;
  virtual void Quit() = 0;
};

}  // namespace plom
