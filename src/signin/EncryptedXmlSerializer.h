// Stores small secret texts on the phone. Each has its own file, encrypted with a key from the phone's key store.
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

  // Throws if the key store or the file cannot be used.
  void Save(const std::string& key, std::string_view value) const;
  // Returns std::nullopt if nothing is stored, or if the file cannot be read. The log has the reason.
  std::optional<std::string> Load(const std::string& key) const;
  void Remove(const std::string& key) const;

  // Throws std::invalid_argument if the key is not a plain file name.
  std::filesystem::path GetFilePath(const std::string& key) const;

 private:
  std::string Encrypt(const std::string& key, const std::string& document) const;
  std::string Decrypt(const std::string& key, std::string_view fileContent) const;

  std::filesystem::path _folder;
  std::shared_ptr<IKeyStore> _keyStore;
};

}  // namespace plom
