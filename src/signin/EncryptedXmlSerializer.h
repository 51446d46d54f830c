// Keeps small secret texts across restarts: one file for each, encrypted with a key of the phone's key store.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace plom {

class IKeyStore;

class EncryptedXmlSerializer {
 public:
  EncryptedXmlSerializer(std::filesystem::path folder, std::shared_ptr<IKeyStore> keyStore);

  // Throws when the key store or the file cannot be used.
  void Save(const std::string& key, std::string_view value) const;
  // None when nothing is stored, and when what is stored cannot be read: the log tells why.
  std::optional<std::string> Load(const std::string& key) const;
  void Remove(const std::string& key) const;

  // A key that would lead out of the folder is an std::invalid_argument.
  std::filesystem::path GetFilePath(const std::string& key) const;

 private:
  std::string Encrypt(const std::string& key, const std::string& document) const;
  std::string Decrypt(const std::string& key, std::string_view content) const;

  std::filesystem::path _folder;
  std::shared_ptr<IKeyStore> _keyStore;
};

}  // namespace plom
