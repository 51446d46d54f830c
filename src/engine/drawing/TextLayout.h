// Measures text, and computes where each letter is drawn. Used for texts in the scene and on canvases. Needs no
// graphics context.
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
  float Size = 14;  // font size (1 em) in the caller's units
  FontStyle Style = FontStyle::Regular;
  TextAlignment Alignment = TextAlignment::TopLeft;
  Colour Tint = WHITE;
  bool Wrap = true;
  bool RichText = false;  // if true, tags are parsed; only for the application's own texts
  enum class TextOverflow { Overflow, Truncate, Ellipsis } Overflow = TextOverflow::Overflow;
};

struct Glyph {
  Vector2 Minimum, Maximum;      // corners in the caller's units, from the box's lower left corner, y up
  Vector2 UvMinimum, UvMaximum;  // corners in the atlas, in pixels
  Colour Tint;
  int CharacterIndex;  // the index of the glyph's code point in the text
  float Baseline;      // height of its line's baseline above the box's lower edge
};

struct TextLayout {
  std::vector<Glyph> Glyphs;
  Vector2 Size{0};              // of the text itself, without the rest of the box
  std::vector<Vector2> Carets;  // cursor positions on the baseline: before each code point and after the last
  int LineCount = 0;
};

// Lays out text in a box. A width or height of 0 means no limit.
TextLayout LayOutText(std::string_view text, const TextFormat& format, const Vector2& box);
Vector2 MeasureText(std::string_view text, const TextFormat& format, float maximumWidth = 0);

// Converts an alignment to a point of an area, relative to the area's lower left corner. For example, Centre becomes
// the area's centre.
Vector2 AlignedPoint(TextAlignment alignment, const Vector2& size);

}  // namespace plom
