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
  for (const auto& [key, text] : symbols) {
    const auto [entry, isNew] = try_emplace(key);
    if (isNew) TryGetSymbolFromBase64(text, entry->second);
  }
}

bool SymbolsCache::TryGetSymbolFromBase64(std::string_view text, TexturePtr& symbol) {
  symbol = nullptr;
  if (text.empty()) {
    Log().LogWarning("Symbol string is null or empty");
    return false;
  }
  try {
    symbol = std::make_shared<Texture>(DecodeImage(FromBase64(text)));
  } catch (...) {
    Log().LogException(std::current_exception());
  }
  return symbol != nullptr;
}

TexturePtr LoadPNG(const std::filesystem::path& path) {
  if (!std::filesystem::exists(path)) return nullptr;
  try {
    return std::make_shared<Texture>(ReadImage(path));
  } catch (...) {
    Log().LogException(std::current_exception());
    return nullptr;
  }
}

Colour HexToColor(std::string_view text) { return ParseColour(text).value_or(CLEAR); }

}  // namespace plom
