/*
 * Turns base64 texts, image files and colour texts into textures and colours. Failures do not
 * reach the caller as exceptions: images become null and colours transparent, and errors while
 * decoding or reading images are logged.
 */
#include "SymbolsCache.h"

#include "LogManager.h"

namespace plom {
namespace {

ILog& Log() {
  static const LogPtr log = LogManager::GetLogger<SymbolsCache>();
  return *log;
}

}  // namespace

void SymbolsCache::AddSymbols(const JsonMap<std::string>& symbols) {
  for (const auto& [key, base64] : symbols) {
    // Inserts a null entry for a new key, which is then decoded in place. A known key keeps its
    // image even if the new text differs; erase the key first to replace it.
    const auto [entry, isNew] = try_emplace(key);
    if (isNew) TryGetSymbolFromBase64(base64, entry->second);
  }
}

bool SymbolsCache::TryGetSymbolFromBase64(std::string_view base64, TexturePtr& symbol) {
  // Cleared first, so that no failure below can leave the caller with an earlier image.
  symbol = nullptr;
  if (base64.empty()) {
    Log().LogWarning("Symbol string is null or empty");
    return false;
  }
  try {
    symbol = Texture::Decode(FromBase64(base64));
  } catch (...) {
    Log().LogException(std::current_exception());
  }
  return symbol != nullptr;
}

TexturePtr LoadPNG(const std::filesystem::path& path) {
  // A missing file is an expected case and is not logged, unlike one that cannot be read.
  if (!std::filesystem::exists(path)) return nullptr;
  try {
    return std::make_shared<Texture>(ReadImage(path));
  } catch (...) {
    Log().LogException(std::current_exception());
    return nullptr;
  }
}

Colour HexToColor(std::string_view text) {
  static constexpr std::pair<std::string_view, std::string_view> NAMES[] = {
      {"aqua", "#00FFFF"},   {"black", "#000000"}, {"blue", "#0000FF"},   {"fuchsia", "#FF00FF"},
      {"gray", "#808080"},   {"green", "#008000"}, {"lime", "#00FF00"},   {"maroon", "#800000"},
      {"navy", "#000080"},   {"olive", "#808000"}, {"purple", "#800080"}, {"red", "#FF0000"},
      {"silver", "#C0C0C0"}, {"teal", "#008080"},  {"white", "#FFFFFF"},  {"yellow", "#FFFF00"}};
  // Replaces a name with its hex code, so "Red" becomes "#FF0000". The loop may simply go on,
  // because no hex code equals a name.
  for (const auto& [name, colour] : NAMES)
    if (EqualsIgnoreCase(name, text)) text = colour;
  return ParseColour(text).value_or(TRANSPARENT);
}

}  // namespace plom
