// Parses the tags <b>, <i>, <color=…> and <size=…>. Any other text in angle brackets stays as it is.
#pragma once

#include <string_view>
#include <vector>

#include "TextLayout.h"

namespace plom {

struct StyledCharacter {
  char32_t CodePoint;
  int TextIndex;  // index in the original text, which includes the tags
  FontStyle Style;
  Colour Tint;
  float Size;
};

std::vector<StyledCharacter> ParseRichText(std::u32string_view text, const TextFormat& format);

}  // namespace plom
