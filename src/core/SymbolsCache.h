// A cache of decoded symbol images for placemarks, by key. Each owner has a cache of its own.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>

#include "Json.h"
#include "Texture.h"

namespace plom {

// If an image could not be decoded, its key has a null texture, so that it is not decoded again.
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

  // Adds the images of a search response, which are base64 texts (PNG or JPG) by key. Skips keys that are in the cache.
  void AddSymbols(const JsonMap<std::string>& symbols);
  bool ContainsKey(const std::string& key) const { return contains(key); }

  // Decodes an image. If the text contains none, logs the reason, sets the symbol to null and returns false. Draw the
  // symbol centred on its position, with 100 pixels per metre.
  static bool TryGetSymbolFromBase64(std::string_view base64, TexturePtr& symbol);
};

// Returns the image in a file. Null if the file does not exist, or if it is no image. The latter is logged.
TexturePtr LoadPNG(const std::filesystem::path& path);

// Accepts "#RGB", "#RRGGBB", "#RRGGBBAA" and the sixteen colour names of HTML, in upper or lower case. Returns
// transparent black for other texts.
Colour HexToColor(std::string_view text);

}  // namespace plom
