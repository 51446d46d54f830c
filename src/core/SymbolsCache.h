// Symbol images of placemarks by key, decoded once. Each owner keeps its own.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>

#include "Json.h"
#include "Texture.h"

namespace plom {

// A key may stand for no image: one that could not be decoded is not tried again.
class SymbolsCache : std::unordered_map<std::string, TexturePtr> {
 public:
  using unordered_map::at;  // std::out_of_range for a missing key
  using unordered_map::begin;
  using unordered_map::clear;
  using unordered_map::end;
  using unordered_map::erase;
  using unordered_map::find;
  using unordered_map::insert_or_assign;
  using unordered_map::size;

  // Base64 PNG or JPG by key, as a search answers them; known keys are passed by.
  void AddSymbols(const JsonMap<std::string>& symbols);
  bool ContainsKey(const std::string& key) const { return contains(key); }

  // False, and none, for what is no image; the reason is logged. Draw it at 100 pixels to the metre, about its centre.
  static bool TryGetSymbolFromBase64(std::string_view text, TexturePtr& symbol);
};

// The image of a file, or none. A file that is no image is logged.
TexturePtr LoadPNG(const std::filesystem::path& path);

// "#RGB", "#RRGGBB", "#RRGGBBAA" or one of the sixteen names of HTML in any case; anything else is transparent black.
Colour HexToColor(std::string_view text);

}  // namespace plom
