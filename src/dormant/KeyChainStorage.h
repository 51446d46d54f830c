// Stores small secret values in the keychain of the phone's system.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "EngineLog.h"
#include "Json.h"
#include "ThrowIfEmpty.h"

namespace plom {

// Stores texts by key in the keychain of the phone's system, which encrypts them.
class IKeychain {
 public:
  virtual ~IKeychain() = default;
  virtual void Set(const std::string& key, const std::string& value) = 0;
  virtual std::string Get(const std::string& key) const = 0;  // empty if there is no value
  virtual void Delete(const std::string& key) = 0;
};

class KeyChainStorage {
 public:
  explicit KeyChainStorage(std::shared_ptr<IKeychain> keychain) : _keychain(std::move(keychain)) {
    ThrowIfEmpty(_keychain, "keychain");
  }

  template <class T>
  void Save(const std::string& key, const T& data) const {
    _keychain->Set(key, ToJson(data));
  }
  // Returns nullopt if there is no value. If the value has another type, logs the error and returns nullopt, too.
  template <class T>
  std::optional<T> Load(const std::string& key) const {
    const std::string json = _keychain->Get(key);
    if (json.empty()) return {};
    try {
      return FromJson<T>(json);
    } catch (...) {
      WriteException(std::current_exception());
      return {};
    }
  }
  void Remove(const std::string& key) const { _keychain->Delete(key); }

 private:
  std::shared_ptr<IKeychain> _keychain;
};

}  // namespace plom
