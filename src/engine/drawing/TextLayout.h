// Text measured and laid out the same way in the scene and on canvases. Works without a graphics context.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "Colour.h"
#include "Placement.h"

namespace plom {

enum class TextAlignment { TopLeft, Top, TopRight, Left, Centre, Right, BottomLeft, Bottom, BottomRight };
enum class FontStyle { Regular, Bold, Italic, BoldItalic };

struct TextFormat {
  float Size = 14;  // height of a line's letters in the caller's units
  FontStyle Style = FontStyle::Regular;
  TextAlignment Alignment = TextAlignment::TopLeft;
  Colour Tint = WHITE;
  bool Wrap = true;
  bool RichText = false;  // <b>, <i>, <color=#RRGGBB>, <size=N>: only for texts of our own
  enum class TextOverflow { Overflow, Truncate, Ellipsis } Overflow = TextOverflow::Overflow;
};

struct Glyph {
  Vector2 Minimum, Maximum;      // in the caller's units, from the box's lower left corner, y up
  Vector2 UvMinimum, UvMaximum;  // pixels of the atlas
  Colour Tint;
  int Character;   // index of its code point in the text
  float Baseline;  // of its line, from the box's lower edge
};

struct TextLayout {
  std::vector<Glyph> Glyphs;
  Vector2 Size{0};              // what the text really takes
  std::vector<Vector2> Carets;  // before each code point and behind the last: left end of the baseline
  int LineCount = 0;
};

// Lays out in a box; a height or width of 0 is unlimited.
TextLayout LayOutText(std::string_view text, const TextFormat& format, const Vector2& box);
Vector2 MeasureText(std::string_view text, const TextFormat& format, float maximumWidth = 0);

// The aligned point of an area of that size, from its lower left corner.
Vector2 AlignedPoint(TextAlignment alignment, const Vector2& size);

}  // namespace plom
