// Reads the tags <b>, <i>, <color=…> and <size=…>; anything else in angle brackets is text.
#pragma once

#include <string_view>
#include <vector>

#include "TextLayout.h"

namespace plom {

struct StyledCharacter {
  char32_t CodePoint;
  int Index;  // in the text as given
  FontStyle Style;
  Colour Tint;
  float Size;
};

std::vector<StyledCharacter> ReadRichText(std::u32string_view text, const TextFormat& format);

}  // namespace plom
