// A cache of decoded symbol images for placemarks, by key. Each owner has a cache of its own.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>

#include "Json.h"
#include "Texture.h"

namespace plom {

// Images that cannot be decoded are stored as null, so that AddSymbols() does not decode them again.
class SymbolsCache : std::unordered_map<std::string, TexturePtr> {
 public:
  using unordered_map::at;  // throws std::out_of_range for a missing key
  using unordered_map::begin;
  using unordered_map::clear;
  using unordered_map::end;
  using unordered_map::erase;
  using unordered_map::find;
  using unordered_map::insert_or_assign;
  using unordered_map::size;

  // Decodes and adds the images of a search response: base64 texts (PNG or JPG) by key. Ignores cached keys.
  void AddSymbols(const JsonMap<std::string>& symbols);
  bool ContainsKey(const std::string& key) const { return contains(key); }

  // Decodes a base64 image into the symbol. If that fails, logs the reason, sets the symbol to null and returns false.
  static bool TryGetSymbolFromBase64(std::string_view base64, TexturePtr& symbol);
};

// Loads an image file. Returns null if the file does not exist. If it cannot be read, logs the error and returns null.
TexturePtr LoadPNG(const std::filesystem::path& path);

// Accepts "#RGB", "#RGBA", "#RRGGBB" and "#RRGGBBAA", also without "#", and the sixteen colour names of HTML. Upper and
// lower case make no difference. Returns transparent black for other texts.
Colour HexToColor(std::string_view text);

}  // namespace plom
