#include "FontAtlas.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_MODULE_H

#include <stdexcept>

#include "Graphics.h"

namespace plom {
namespace {

constexpr float PIXELS_26_6 = 64;  // the font library counts in 64ths of a pixel
constexpr int GROWTH = 512;        // rows
constexpr char32_t MISSING = 0xFFFD;

}  // namespace

struct FontAtlas::Fonts {
  FT_Library Library = nullptr;
  std::array<FT_Face, 4> Styles{};
  FT_Face Fallback = nullptr;

  Fonts() {
    if (FT_Init_FreeType(&Library) != 0) throw std::runtime_error("The font library cannot be started.");
    FT_Int spread = SPREAD;
    FT_Property_Set(Library, "sdf", "spread", &spread);
    FT_Property_Set(Library, "bsdf", "spread", &spread);
    const std::array names{"Roboto-Regular.ttf", "Roboto-Bold.ttf", "Roboto-Italic.ttf", "Roboto-BoldItalic.ttf"};
    for (std::size_t i = 0; i < names.size(); ++i) Styles[i] = Open(names[i]);
    Fallback = Open("DroidSansFallbackFull.ttf");
  }

  FT_Face Open(const char* name) const {
    const std::string path = (ResourceFolder() / "Fonts" / name).string();
    FT_Face face = nullptr;
    if (FT_New_Face(Library, path.c_str(), 0, &face) != 0) throw std::runtime_error("The font " + path + " cannot be read.");
    FT_Set_Pixel_Sizes(face, 0, EM_PIXELS);
    return face;
  }
};

FontAtlas& FontAtlas::Instance() {
  static auto* atlas = new FontAtlas;
  return *atlas;
}

FontAtlas::FontAtlas() : _fonts(std::make_unique<Fonts>()) {
  const FT_Face regular = _fonts->Styles[0];
  const auto em = static_cast<float>(regular->units_per_EM);
  _ascender = static_cast<float>(regular->ascender) / em;
  _lineHeight = static_cast<float>(regular->height) / em;
  _pixels.assign(static_cast<std::size_t>(WIDTH) * GROWTH, 0);
}

FontAtlas::~FontAtlas() = default;

const Letter& FontAtlas::Get(char32_t codePoint, FontStyle style) {
  const auto key = std::pair(codePoint, style);
  const auto known = _letters.find(key);
  return known != _letters.end() ? known->second : _letters[key] = Draw(codePoint, style);
}

Letter FontAtlas::Draw(char32_t codePoint, FontStyle style) {
  FT_Face face = _fonts->Styles[static_cast<std::size_t>(style)];
  FT_UInt index = FT_Get_Char_Index(face, codePoint);
  if (index == 0) {
    face = _fonts->Fallback;
    index = FT_Get_Char_Index(face, codePoint);
  }
  if (index == 0) {
    face = _fonts->Styles[static_cast<std::size_t>(style)];
    index = FT_Get_Char_Index(face, MISSING);
  }
  Letter letter;
  if (FT_Load_Glyph(face, index, FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP) != 0) return letter;
  const FT_GlyphSlot slot = face->glyph;
  letter.Advance = static_cast<float>(slot->linearHoriAdvance) / 65536 / EM_PIXELS;
  if (slot->outline.n_points == 0 || FT_Render_Glyph(slot, FT_RENDER_MODE_SDF) != 0) return letter;
  const FT_Bitmap& bitmap = slot->bitmap;
  const int width = static_cast<int>(bitmap.width), height = static_cast<int>(bitmap.rows);
  if (width == 0 || height == 0) return letter;

  letter.AtlasMinimum = Reserve(width, height);
  letter.AtlasMaximum = letter.AtlasMinimum + Vector2(width, height);
  const auto left = static_cast<int>(letter.AtlasMinimum.x), top = static_cast<int>(letter.AtlasMinimum.y);
  for (int row = 0; row < height; ++row)  // upwards, like every picture here
    std::copy_n(bitmap.buffer + (height - 1 - row) * bitmap.pitch, width,
                _pixels.begin() + static_cast<std::ptrdiff_t>(top + row) * WIDTH + left);
  letter.Minimum = Vector2(slot->bitmap_left, slot->bitmap_top - height) / static_cast<float>(EM_PIXELS);
  letter.Maximum = letter.Minimum + Vector2(width, height) / static_cast<float>(EM_PIXELS);
  ++_version;
  return letter;
}

Vector2 FontAtlas::Reserve(int width, int height) {
  constexpr int GAP = 1;
  if (_rowEnd + width + GAP > WIDTH) {
    _rowTop += _rowHeight + GAP;
    _rowHeight = _rowEnd = 0;
  }
  _rowHeight = std::max(_rowHeight, height);
  while (_rowTop + _rowHeight > Height()) _pixels.resize(_pixels.size() + static_cast<std::size_t>(WIDTH) * GROWTH, 0);
  const Vector2 place(_rowEnd, _rowTop);
  _rowEnd += width + GAP;
  return place;
}

}  // namespace plom
