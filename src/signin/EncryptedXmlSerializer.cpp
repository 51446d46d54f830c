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
constexpr std::size_t AUTHENTICATION_TAG_SIZE = crypto_aead_xchacha20poly1305_ietf_ABYTES;
constexpr std::string_view BYTE_ORDER_MARK = "\xEF\xBB\xBF";
constexpr std::string_view ROOT_ELEMENT = "string";

const unsigned char* Bytes(std::string_view text) { return reinterpret_cast<const unsigned char*>(text.data()); }
unsigned char* Bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

std::string ToXml(std::string_view text) {
  std::string document = "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n<string>";
  for (const char character : text) {
    const bool isControlCharacter =
        static_cast<unsigned char>(character) < ' ' && character != '\t' && character != '\n';
    if (character == '&')
      document += "&amp;";
    else if (character == '<')
      document += "&lt;";
    else if (character == '>')
      document += "&gt;";
    else if (isControlCharacter)
      document += Format("&#{0};", static_cast<int>(character));
    else
      document += character;
  }
  return document + "</string>\n";
}

// Decodes an XML entity, for example "amp" or "#38".
std::string DecodeEntity(std::string_view entity) {
  if (entity == "amp") return "&";
  if (entity == "lt") return "<";
  if (entity == "gt") return ">";
  if (entity == "quot") return "\"";
  if (entity == "apos") return "'";
  const bool isHex = entity.starts_with("#x");
  std::size_t parsedLength = 0;
  const std::string digits(entity.substr(std::min(entity.size(), isHex ? std::size_t(2) : std::size_t(1))));
  const unsigned long characterCode = entity.starts_with('#') ? std::stoul(digits, &parsedLength, isHex ? 16 : 10) : 0;
  if (characterCode == 0 || parsedLength != digits.size())
    throw std::runtime_error("The document has an unknown entity.");
  return FromCodePoints(std::u32string(1, static_cast<char32_t>(characterCode)));
}

// Returns the text of the root element, which must be <string>.
std::string FromXml(std::string_view document) {
  std::size_t rootTagStart = document.find('<');
  while (rootTagStart != std::string_view::npos &&
         (document.substr(rootTagStart + 1, 1) == "?" || document.substr(rootTagStart + 1, 1) == "!"))
    rootTagStart = document.find('<', rootTagStart + 1);
  const std::size_t rootTagEnd = document.find('>', rootTagStart);
  if (rootTagEnd == std::string_view::npos) throw std::runtime_error("The document is incomplete.");
  const std::string_view rootTag = document.substr(rootTagStart + 1, rootTagEnd - rootTagStart - 1);
  if (rootTag.substr(0, rootTag.find_first_of(" \t\r\n/")) != ROOT_ELEMENT)
    throw std::runtime_error("The document holds no text.");
  if (rootTag.ends_with('/')) return {};

  const std::size_t textEnd = document.find('<', rootTagEnd);
  if (textEnd == std::string_view::npos) throw std::runtime_error("The document is incomplete.");
  std::string text;
  for (std::size_t i = rootTagEnd + 1; i < textEnd; ++i) {
    if (document[i] != '&') {
      text += document[i];
      continue;
    }
    const std::size_t entityEnd = std::min(document.find(';', i), textEnd);
    text += DecodeEntity(document.substr(i + 1, entityEnd - i - 1));
    i = entityEnd;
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
  const std::filesystem::path filePath = GetFilePath(key);
  try {
    if (!std::filesystem::exists(filePath)) {
      WriteLog(LogKind::Info, "File " + filePath.string() + " does not exist!");
      return {};
    }
    const std::string fileContent = ReadFile(filePath);
    // Files of earlier versions are not encrypted: they contain the XML document itself.
    const bool isUnencrypted = fileContent.starts_with('<') || fileContent.starts_with(BYTE_ORDER_MARK);
    return FromXml(isUnencrypted ? fileContent : Decrypt(key, fileContent));
  } catch (const std::exception& error) {
    WriteLog(LogKind::Error, "File " + filePath.string() + " cannot be used: " + error.what());
    return {};
  }
}

void EncryptedXmlSerializer::Remove(const std::string& key) const {
  const std::filesystem::path filePath = GetFilePath(key);
  if (!std::filesystem::remove(filePath))
    WriteLog(LogKind::Info, Format("File '{0}' does not exist!", filePath.string()));
}

std::filesystem::path EncryptedXmlSerializer::GetFilePath(const std::string& key) const {
  const std::string fileName = key + ".xml";
  if (!IsPlainFileName(fileName)) throw std::invalid_argument("A storage key must be a plain file name.");
  return _folder / fileName;
}

// Encrypts the document for this storage key only: a copy of the file under another storage key cannot be decrypted.
std::string EncryptedXmlSerializer::Encrypt(const std::string& key, const std::string& document) const {
  const std::string encryptionKey = _keyStore->Key(ENCRYPTION_KEY_NAME);
  std::string nonce(NONCE_SIZE, '\0');
  randombytes_buf(nonce.data(), nonce.size());
  std::string ciphertext(document.size() + AUTHENTICATION_TAG_SIZE, '\0');
  crypto_aead_xchacha20poly1305_ietf_encrypt(Bytes(ciphertext), nullptr, Bytes(document), document.size(), Bytes(key),
                                             key.size(), nullptr, Bytes(nonce), Bytes(encryptionKey));
  return std::string(FORMAT_MARK) + nonce + ciphertext;
}

std::string EncryptedXmlSerializer::Decrypt(const std::string& key, std::string_view fileContent) const {
  if (!fileContent.starts_with(FORMAT_MARK) ||
      fileContent.size() < FORMAT_MARK.size() + NONCE_SIZE + AUTHENTICATION_TAG_SIZE)
    throw std::runtime_error("It is damaged.");
  const std::string encryptionKey = _keyStore->Key(ENCRYPTION_KEY_NAME);
  const std::string_view nonce = fileContent.substr(FORMAT_MARK.size(), NONCE_SIZE);
  const std::string_view ciphertext = fileContent.substr(FORMAT_MARK.size() + NONCE_SIZE);
  std::string document(ciphertext.size() - AUTHENTICATION_TAG_SIZE, '\0');
  if (crypto_aead_xchacha20poly1305_ietf_decrypt(Bytes(document), nullptr, nullptr, Bytes(ciphertext),
                                                 ciphertext.size(), Bytes(key), key.size(), Bytes(nonce),
                                                 Bytes(encryptionKey)) != 0)
    throw std::runtime_error("It is damaged, or was encrypted with another key.");
  return document;
}

}  // namespace plom
