// One image with the letters of all fonts, as distance fields. Each letter is added when it is first needed.
#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

#include "Placement.h"
#include "TextLayout.h"

namespace plom {

// A letter in the atlas. Sizes are in ems (multiples of the font size), and y goes up from the baseline.
struct Letter {
  float Advance = 0;
  Vector2 ImageMinimum{0}, ImageMaximum{0};  // corners of the image, with a margin; 0 for blanks
  Vector2 AtlasMinimum{0}, AtlasMaximum{0};  // corners in the atlas, in pixels
  int FontIndex = 0;                         // in the list of font files
  unsigned GlyphIndex = 0;                   // in the font file
  bool DidNotFit = false;                    // the atlas was full, so the letter is blank

  bool HasImage() const { return AtlasMaximum.x > AtlasMinimum.x; }
};

class FontAtlas {
 public:
  static constexpr int WIDTH = 2048;
  static constexpr int EM_PIXELS = 56;
  static constexpr int SPREAD_PIXELS = 6;  // the distance field covers this many pixels on both sides of an outline

  FontAtlas();  // throws std::runtime_error if a font is missing or damaged
  ~FontAtlas();
  static FontAtlas& Instance();  // the atlas that all texts use

  const Letter& Get(char32_t codePoint, FontStyle style);
  float KerningBetween(const Letter& left, const Letter& right) const;  // ems; negative if the letters move closer
  float Ascender() const { return _ascender; }                          // ems above the baseline
  float LineHeight() const { return _lineHeight; }                      // ems

  // One byte for each pixel, see DistanceField.h. New rows are added at the end, so letters keep their position.
  const std::vector<std::uint8_t>& Pixels() const { return _pixels; }
  int Height() const { return static_cast<int>(_pixels.size()) / WIDTH; }
  // Rises with each letter that is drawn into the atlas.
  std::uint32_t Version() const { return static_cast<std::uint32_t>(_changedRows.size()); }
  // Returns the first row that has changed since this version, and the row after the last changed row.
  std::pair<int, int> ChangedRowsSince(std::uint32_t version) const;

 private:
  Letter& FindOrDrawLetter(char32_t codePoint, FontStyle style);
  void DrawLetter(Letter& letter, bool isInterfaceLetter);
  bool ReserveSpace(Letter& letter, int imageWidth, int imageHeight, bool isInterfaceLetter);

  struct Fonts;
  std::unique_ptr<Fonts> _fonts;
  std::unordered_map<std::uint32_t, Letter*> _lettersByCodePoint;  // keys: code point and style
  std::unordered_map<std::uint64_t, Letter> _lettersByGlyph;  // keys: font and glyph; code points may share a glyph
  std::vector<std::uint8_t> _pixels;
  std::vector<std::pair<int, int>> _changedRows;  // for each drawn letter: first row, and the row after the last
  int _letterRowBottom = 0, _letterRowHeight = 0, _letterRowWidth = 0;  // of the letter row being filled, in pixels
  float _ascender = 0, _lineHeight = 0;
  Letter _invisibleLetter;
  bool _hasLoggedFullAtlas = false;
};

}  // namespace plom
