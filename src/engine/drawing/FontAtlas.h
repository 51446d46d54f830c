// Letters of all fonts as distance fields in one picture, drawn when they are first needed.
#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

#include "Placement.h"
#include "TextLayout.h"

namespace plom {

struct Letter {
  float Advance = 0;                         // all in ems, y up from the baseline
  Vector2 Minimum{0}, Maximum{0};            // of the picture, margin included; empty for blanks
  Vector2 AtlasMinimum{0}, AtlasMaximum{0};  // pixels
  int Font = 0;
  unsigned Glyph = 0;      // in its font
  bool LacksRoom = false;  // and stays blank

  bool HasPicture() const { return AtlasMaximum.x > AtlasMinimum.x; }
};

class FontAtlas {
 public:
  static constexpr int WIDTH = 2048;
  static constexpr int EM_PIXELS = 56;
  static constexpr int SPREAD = 6;  // pixels on both sides of the outline that the field covers

  FontAtlas();  // std::runtime_error when a font is missing or damaged
  ~FontAtlas();
  static FontAtlas& Instance();  // the one that is drawn

  const Letter& Get(char32_t codePoint, FontStyle style);
  float KerningBetween(const Letter& left, const Letter& right) const;  // ems, negative when closer
  float Ascender() const { return _ascender; }                          // ems above the baseline
  float LineHeight() const { return _lineHeight; }                      // ems

  // One byte a pixel, as DistanceField.h says. Grows at the end; places stay valid.
  const std::vector<std::uint8_t>& Pixels() const { return _pixels; }
  int Height() const { return static_cast<int>(_pixels.size()) / WIDTH; }
  std::uint32_t Version() const { return static_cast<std::uint32_t>(_changes.size()); }  // raised by each new picture
  // The rows that have changed since a version: the first, and one behind the last.
  std::pair<int, int> RowsSince(std::uint32_t version) const;

 private:
  Letter& Find(char32_t codePoint, FontStyle style);
  void Draw(Letter& letter, bool isOwn);
  bool TakeRoom(Letter& letter, int width, int height, bool isOwn);

  struct Fonts;
  std::unique_ptr<Fonts> _fonts;
  std::unordered_map<std::uint32_t, Letter*> _letters;  // by code point and style
  std::unordered_map<std::uint64_t, Letter> _glyphs;    // by font and glyph: many letters may look alike
  std::vector<std::uint8_t> _pixels;
  std::vector<std::pair<int, int>> _changes;
  int _rowTop = 0, _rowHeight = 0, _rowEnd = 0;
  float _ascender = 0, _lineHeight = 0;
  Letter _unseen;
  bool _wasFull = false;
};

}  // namespace plom
