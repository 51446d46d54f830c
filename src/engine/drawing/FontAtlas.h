// Letters of all fonts as distance fields in one picture, drawn when they are first needed.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "Placement.h"
#include "Text3d.h"

namespace plom {

struct Letter {
  float Advance = 0;                     // all in ems, y up from the baseline
  Vector2 Minimum{0}, Maximum{0};        // of the picture, margin included; empty for blanks
  Vector2 AtlasMinimum{0}, AtlasMaximum{0};  // pixels
};

class FontAtlas {
 public:
  static constexpr int WIDTH = 2048;
  static constexpr int EM_PIXELS = 48;
  static constexpr int SPREAD = 6;  // pixels around the outline that the field covers

  static FontAtlas& Instance();

  const Letter& Get(char32_t codePoint, FontStyle style);
  float Ascender() const { return _ascender; }      // ems above the baseline
  float LineHeight() const { return _lineHeight; }  // ems

  // One byte a pixel: 128 on the outline, more inside. Grows downwards; places stay valid.
  const std::vector<std::uint8_t>& Pixels() const { return _pixels; }
  int Height() const { return static_cast<int>(_pixels.size()) / WIDTH; }
  std::uint32_t Version() const { return _version; }

 private:
  FontAtlas();
  ~FontAtlas();
  Letter Draw(char32_t codePoint, FontStyle style);
  Vector2 Reserve(int width, int height);

  struct Fonts;
  std::unique_ptr<Fonts> _fonts;
  std::map<std::pair<char32_t, FontStyle>, Letter> _letters;
  std::vector<std::uint8_t> _pixels;
  int _rowTop = 0, _rowHeight = 0, _rowEnd = 0;
  float _ascender = 0, _lineHeight = 0;
  std::uint32_t _version = 1;
};

}  // namespace plom
