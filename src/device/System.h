// Permissions, identity, keys, links and the surroundings that the phone's system offers.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "Event.h"

namespace plom {

// "CAMERA", "ACCESS_FINE_LOCATION", "RECORD_AUDIO", "WRITE_EXTERNAL_STORAGE", "READ_EXTERNAL_STORAGE". Of the location
// only the precise one counts, and some systems answer that question only if the approximate one is asked for, too.
class IPermissions {
 public:
  virtual ~IPermissions() = default;
  virtual bool IsGranted(std::string_view permission) const = 0;
  // Shows the system's question when it may still be asked; the answer arrives in a later frame.
  virtual void Request(const std::string& permission, std::function<void(bool isGranted)> onAnswer) = 0;
  virtual void OpenSystemSettings() = 0;
};

// The lock screen's own question. Result -1 means success.
class IDeviceCredential {
 public:
  virtual ~IDeviceCredential() = default;
  virtual bool IsSecured() const = 0;  // a PIN, pattern or password is set
  virtual bool HasEnrolledFingerprint() const = 0;
  virtual void Confirm(const std::string& title, const std::string& description, int requestCode,
                       std::function<void(int requestCode, int result)> onResult) = 0;
};

// Keys that only this application on this phone can use.
class IKeyStore {
 public:
  virtual ~IKeyStore() = default;
  // 32 random bytes made on first use and the same ever after. Throws a plain sentence when the store cannot be read.
  virtual std::string Key(std::string_view name) = 0;
};

class IDeepLinks {
 public:
  virtual ~IDeepLinks() = default;
  // The link that started the application, once; then none.
  virtual std::optional<std::string> TakeStartLink() = 0;
  Event<const std::string&> LinkReceived;
};

class ISystem {
 public:
  virtual ~ISystem() = default;
  virtual std::string DeviceName() const = 0;  // may be "<unknown>"
  virtual std::string DeviceModel() const = 0;
  virtual std::string DeviceId() const = 0;  // unique, the same for life
  virtual std::string OperatingSystem() const = 0;
  virtual std::string ApplicationVersion() const = 0;
  virtual std::string Language() const = 0;  // two letters
  virtual std::filesystem::path DataFolder() const = 0;
  virtual bool IsNetworkReachable() const = 0;
  // http and https only; anything else throws.
  virtual void OpenBrowser(const std::string& address) = 0;
  virtual void KeepScreenOn(bool on) = 0;
  virtual void Vibrate(double seconds) = 0;
  virtual void Quit() = 0;
};

}  // namespace plom
