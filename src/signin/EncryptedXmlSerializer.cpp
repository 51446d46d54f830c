#include "EncryptedXmlSerializer.h"

#include <sodium.h>

#include "EngineLog.h"
#include "Files.h"
#include "System.h"
#include "Text.h"

namespace plom {
namespace {

constexpr const char* ENCRYPTION_KEY_NAME = "secure-storage";
constexpr std::string_view FORMAT_MARK("PLOM\x01", 5);  // followed by the nonce and the encrypted document
constexpr std::size_t NONCE_SIZE = crypto_aead_xchacha20poly1305_ietf_NPUBBYTES;
constexpr std::size_t TAG_SIZE = crypto_aead_xchacha20poly1305_ietf_ABYTES;
constexpr std::string_view BYTE_ORDER_MARK = "\xEF\xBB\xBF";
constexpr std::string_view ROOT_ELEMENT = "string";

const unsigned char* Bytes(std::string_view text) { return reinterpret_cast<const unsigned char*>(text.data()); }
unsigned char* Bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

std::string ToXml(std::string_view text) {
  std::string document = "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n<string>";
  for (const char letter : text) {
    const bool isControl = static_cast<unsigned char>(letter) < ' ' && letter != '\t' && letter != '\n';
    if (letter == '&')
      document += "&amp;";
    else if (letter == '<')
      document += "&lt;";
    else if (letter == '>')
      document += "&gt;";
    else if (isControl)
      document += Format("&#{0};", static_cast<int>(letter));
    else
      document += letter;
  }
  return document + "</string>\n";
}

// Decodes an XML entity, for example "amp" or "#38".
std::string DecodeEntity(std::string_view name) {
  if (name == "amp") return "&";
  if (name == "lt") return "<";
  if (name == "gt") return ">";
  if (name == "quot") return "\"";
  if (name == "apos") return "'";
  const bool isHex = name.starts_with("#x");
  std::size_t read = 0;
  const std::string digits(name.substr(std::min(name.size(), isHex ? std::size_t(2) : std::size_t(1))));
  const unsigned long code = name.starts_with('#') ? std::stoul(digits, &read, isHex ? 16 : 10) : 0;
  if (code == 0 || read != digits.size()) throw std::runtime_error("The document has an unknown entity.");
  return FromCodePoints(std::u32string(1, static_cast<char32_t>(code)));
}

// Returns the text of the root element, which must be <string>.
std::string FromXml(std::string_view document) {
  std::size_t rootStart = document.find('<');
  while (rootStart != std::string_view::npos &&
         (document.substr(rootStart + 1, 1) == "?" || document.substr(rootStart + 1, 1) == "!"))
    rootStart = document.find('<', rootStart + 1);
  const std::size_t tagEnd = document.find('>', rootStart);
  if (tagEnd == std::string_view::npos) throw std::runtime_error("The document is incomplete.");
  const std::string_view tag = document.substr(rootStart + 1, tagEnd - rootStart - 1);
  if (tag.substr(0, tag.find_first_of(" \t\r\n/")) != ROOT_ELEMENT)
    throw std::runtime_error("The document holds no text.");
  if (tag.ends_with('/')) return {};

  const std::size_t textEnd = document.find('<', tagEnd);
  if (textEnd == std::string_view::npos) throw std::runtime_error("The document is incomplete.");
  std::string text;
  for (std::size_t i = tagEnd + 1; i < textEnd; ++i) {
    if (document[i] != '&') {
      text += document[i];
      continue;
    }
    const std::size_t close = std::min(document.find(';', i), textEnd);
    text += DecodeEntity(document.substr(i + 1, close - i - 1));
    i = close;
  }
  return text;
}

}  // namespace

EncryptedXmlSerializer::EncryptedXmlSerializer(std::filesystem::path folder, std::shared_ptr<IKeyStore> keyStore)
    : _folder(std::move(folder)), _keyStore(std::move(keyStore)) {
  if (sodium_init() < 0) throw std::runtime_error("The encryption cannot start.");
}

void EncryptedXmlSerializer::Save(const std::string& key, std::string_view value) const {
  ReplaceFile(GetFilePath(key), Encrypt(key, ToXml(value)));
}

std::optional<std::string> EncryptedXmlSerializer::Load(const std::string& key) const {
  const std::filesystem::path path = GetFilePath(key);
  try {
    if (!std::filesystem::exists(path)) {
      WriteLog(LogKind::Info, "File " + path.string() + " does not exist!");
      return {};
    }
    const std::string content = ReadFile(path);
    // Files of earlier versions are not encrypted: they contain the XML document itself.
    const bool isPlain = content.starts_with('<') || content.starts_with(BYTE_ORDER_MARK);
    return FromXml(isPlain ? content : Decrypt(key, content));
  } catch (const std::exception& error) {
    WriteLog(LogKind::Error, "File " + path.string() + " cannot be used: " + error.what());
    return {};
  }
}

void EncryptedXmlSerializer::Remove(const std::string& key) const {
  const std::filesystem::path path = GetFilePath(key);
  if (!std::filesystem::remove(path)) WriteLog(LogKind::Info, Format("File '{0}' does not exist!", path.string()));
}

std::filesystem::path EncryptedXmlSerializer::GetFilePath(const std::string& key) const {
  const std::string name = key + ".xml";
  if (!IsPlainFileName(name)) throw std::invalid_argument("A storage key must be a plain file name.");
  return _folder / name;
}

// Encrypts the document for this storage key only: a copy of the file cannot be decrypted under another key's name.
std::string EncryptedXmlSerializer::Encrypt(const std::string& key, const std::string& document) const {
  const std::string encryptionKey = _keyStore->Key(ENCRYPTION_KEY_NAME);
  std::string nonce(NONCE_SIZE, '\0');
  randombytes_buf(nonce.data(), nonce.size());
  std::string encrypted(document.size() + TAG_SIZE, '\0');
  crypto_aead_xchacha20poly1305_ietf_encrypt(Bytes(encrypted), nullptr, Bytes(document), document.size(), Bytes(key),
                                             key.size(), nullptr, Bytes(nonce), Bytes(encryptionKey));
  return std::string(FORMAT_MARK) + nonce + encrypted;
}

std::string EncryptedXmlSerializer::Decrypt(const std::string& key, std::string_view content) const {
  if (!content.starts_with(FORMAT_MARK) || content.size() < FORMAT_MARK.size() + NONCE_SIZE + TAG_SIZE)
    throw std::runtime_error("It is damaged.");
  const std::string encryptionKey = _keyStore->Key(ENCRYPTION_KEY_NAME);
  const std::string_view nonce = content.substr(FORMAT_MARK.size(), NONCE_SIZE);
  const std::string_view encrypted = content.substr(FORMAT_MARK.size() + NONCE_SIZE);
  std::string document(encrypted.size() - TAG_SIZE, '\0');
  if (crypto_aead_xchacha20poly1305_ietf_decrypt(Bytes(document), nullptr, nullptr, Bytes(encrypted), encrypted.size(),
                                                 Bytes(key), key.size(), Bytes(nonce), Bytes(encryptionKey)) != 0)
    throw std::runtime_error("It is damaged, or was encrypted with another key.");
  return document;
}

}  // namespace plom
