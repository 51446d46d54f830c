#include "FontAtlas.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include FT_TRUETYPE_TABLES_H

#include <stdexcept>

#include "DistanceField.h"
#include "EngineLog.h"
#include "Graphics.h"
#include "Kerning.h"

namespace plom {
namespace {

constexpr int GROWTH = 512;           // rows
constexpr int LARGEST_HEIGHT = 8192;  // some 4,000 letters
constexpr char32_t MISSING = U'□';
constexpr std::array FONT_FILES{"Roboto-Regular.ttf",    "Roboto-Bold.ttf",           "Roboto-Italic.ttf",
                                "Roboto-BoldItalic.ttf", "DroidSansFallbackFull.ttf", "Symbola.ttf"};
constexpr int EASTERN = 4, SYMBOLS = 5;

// What only joins or varies symbols, as the colours of skin do.
bool IsUnseen(char32_t codePoint) {
  const auto isWithin = [=](char32_t first, char32_t last) { return codePoint >= first && codePoint <= last; };
  return isWithin(0x200B, 0x200D) || isWithin(0xFE00, 0xFE0F) || isWithin(0x1F3FB, 0x1F3FF);
}

// Collects an outline as straight pieces.
class Flattener {
 public:
  std::vector<OutlineEdge> Edges;

  explicit Flattener(FT_Outline& outline) {
    FT_Outline_Funcs functions{};
    functions.move_to = [](const FT_Vector* to, void* self) { return static_cast<Flattener*>(self)->Move(*to); };
    functions.line_to = [](const FT_Vector* to, void* self) { return static_cast<Flattener*>(self)->Line(At(*to)); };
    functions.conic_to = [](const FT_Vector* by, const FT_Vector* to, void* self) {
      return static_cast<Flattener*>(self)->Curve(At(*by), At(*by), At(*to), false);
    };
    functions.cubic_to = [](const FT_Vector* by, const FT_Vector* by2, const FT_Vector* to, void* self) {
      return static_cast<Flattener*>(self)->Curve(At(*by), At(*by2), At(*to), true);
    };
    FT_Outline_Decompose(&outline, &functions, this);
  }

 private:
  static Vector2 At(const FT_Vector& point) {
    constexpr float PARTS = 64;  // of a pixel
    return Vector2(point.x, point.y) / PARTS;
  }
  int Move(const FT_Vector& to) {
    _pen = At(to);
    return 0;
  }
  int Line(const Vector2& to) {
    if (to != _pen) Edges.push_back({_pen, to});
    _pen = to;
    return 0;
  }
  int Curve(const Vector2& by, const Vector2& by2, const Vector2& to, bool isCubic) {
    constexpr int PIECES = 6;
    const Vector2 from = _pen;
    for (int i = 1; i <= PIECES; ++i) {
      const float t = static_cast<float>(i) / PIECES, s = 1 - t;
      Line(isCubic ? from * (s * s * s) + by * (3 * s * s * t) + by2 * (3 * s * t * t) + to * (t * t * t)
                   : from * (s * s) + by * (2 * s * t) + to * (t * t));
    }
    return 0;
  }
  Vector2 _pen{0};
};

}  // namespace

struct FontAtlas::Fonts {
  FT_Library Library = nullptr;
  std::vector<FT_Face> Faces;
  std::vector<Kerning> Pairs;

  Fonts() {
    if (FT_Init_FreeType(&Library) != 0) throw std::runtime_error("The font library cannot be started.");
    try {
      for (const char* file : FONT_FILES) Open(ResourceFolder() / "Fonts" / file);
    } catch (...) {
      FT_Done_FreeType(Library);
      throw;
    }
  }
  ~Fonts() { FT_Done_FreeType(Library); }

  void Open(const std::filesystem::path& path) {
    FT_Face face = nullptr;
    if (FT_New_Face(Library, path.c_str(), 0, &face) != 0 || !FT_IS_SCALABLE(face))
      throw std::runtime_error("The font " + path.string() + " is missing or damaged.");
    FT_Set_Pixel_Sizes(face, 0, EM_PIXELS);
    Faces.push_back(face);
    constexpr FT_ULong POSITIONS = FT_MAKE_TAG('G', 'P', 'O', 'S');
    FT_ULong length = 0;
    std::vector<std::uint8_t> table;
    if (FT_Load_Sfnt_Table(face, POSITIONS, 0, nullptr, &length) == 0) {
      table.resize(length);
      FT_Load_Sfnt_Table(face, POSITIONS, 0, table.data(), &length);
    }
    Pairs.emplace_back(std::move(table));
  }
};

FontAtlas& FontAtlas::Instance() {
  static auto* atlas = new FontAtlas;  // texts may still be laid out while the process ends
  return *atlas;
}

FontAtlas::FontAtlas() : _fonts(std::make_unique<Fonts>()) {
  const FT_Face regular = _fonts->Faces.front();
  const auto em = static_cast<float>(regular->units_per_EM);
  _ascender = static_cast<float>(regular->ascender) / em;
  _lineHeight = static_cast<float>(regular->height) / em;
  _pixels.assign(static_cast<std::size_t>(WIDTH) * GROWTH, 0);
}

FontAtlas::~FontAtlas() = default;

const Letter& FontAtlas::Get(char32_t codePoint, FontStyle style) {
  const std::uint32_t key = static_cast<std::uint32_t>(codePoint) << 2 | static_cast<std::uint32_t>(style);
  const auto known = _letters.find(key);
  return known != _letters.end() ? known->second : _letters.emplace(key, Draw(codePoint, style)).first->second;
}

float FontAtlas::KerningBetween(const Letter& left, const Letter& right) const {
  if (left.Font != right.Font) return 0;
  const auto font = static_cast<std::size_t>(left.Font);
  return static_cast<float>(_fonts->Pairs[font].Between(left.Glyph, right.Glyph)) / _fonts->Faces[font]->units_per_EM;
}

Letter FontAtlas::Draw(char32_t codePoint, FontStyle style) {
  Letter letter;
  if (IsUnseen(codePoint)) return letter;
  for (const auto& [point, font] : {std::pair(codePoint, static_cast<int>(style)), std::pair(codePoint, EASTERN),
                                    std::pair(codePoint, SYMBOLS), std::pair(MISSING, SYMBOLS)}) {
    letter.Font = font;
    letter.Glyph = FT_Get_Char_Index(_fonts->Faces[static_cast<std::size_t>(font)], point);
    if (letter.Glyph != 0) break;
  }
  const FT_Face face = _fonts->Faces[static_cast<std::size_t>(letter.Font)];
  if (FT_Load_Glyph(face, letter.Glyph, FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP) != 0) return letter;
  constexpr float WHOLE = 65536;
  letter.Advance = static_cast<float>(face->glyph->linearHoriAdvance) / WHOLE / EM_PIXELS;

  Flattener outline(face->glyph->outline);
  if (outline.Edges.empty()) return letter;
  Vector2 minimum = outline.Edges.front().From, maximum = minimum;
  for (const OutlineEdge& edge : outline.Edges) {
    minimum = glm::min(minimum, glm::min(edge.From, edge.To));
    maximum = glm::max(maximum, glm::max(edge.From, edge.To));
  }
  minimum = glm::floor(minimum) - static_cast<float>(SPREAD);
  maximum = glm::ceil(maximum) + static_cast<float>(SPREAD);
  for (OutlineEdge& edge : outline.Edges) edge = {edge.From - minimum, edge.To - minimum};
  const Vector2 size = maximum - minimum;
  const int width = static_cast<int>(size.x), height = static_cast<int>(size.y);
  letter.Minimum = minimum / static_cast<float>(EM_PIXELS);
  letter.Maximum = maximum / static_cast<float>(EM_PIXELS);
  Put(letter, MakeDistanceField(outline.Edges, width, height, SPREAD), width, height);
  return letter;
}

void FontAtlas::Put(Letter& letter, const std::vector<std::uint8_t>& picture, int width, int height) {
  constexpr int GAP = 1;
  if (_rowEnd + width > WIDTH) {
    _rowTop += _rowHeight + GAP;
    _rowHeight = _rowEnd = 0;
  }
  if (width > WIDTH || _rowTop + height > LARGEST_HEIGHT) {
    WriteLog(LogKind::Warning, "There is no room for more letters; one stays blank.");
    return;
  }
  _rowHeight = std::max(_rowHeight, height);
  while (_rowTop + _rowHeight > Height()) _pixels.resize(_pixels.size() + static_cast<std::size_t>(WIDTH) * GROWTH, 0);
  for (int row = 0; row < height; ++row)
    std::copy_n(picture.begin() + static_cast<std::ptrdiff_t>(row) * width, width,
                _pixels.begin() + static_cast<std::ptrdiff_t>(_rowTop + row) * WIDTH + _rowEnd);
  letter.AtlasMinimum = {_rowEnd, _rowTop};
  letter.AtlasMaximum = letter.AtlasMinimum + Vector2(width, height);
  _changes.emplace_back(_rowTop, _rowTop + height);
  _rowEnd += width + GAP;
}

std::pair<int, int> FontAtlas::RowsSince(std::uint32_t version) const {
  std::pair<int, int> rows(Height(), 0);
  for (std::size_t i = version; i < _changes.size(); ++i)
    rows = {std::min(rows.first, _changes[i].first), std::max(rows.second, _changes[i].second)};
  return rows.first < rows.second ? rows : std::pair(0, 0);
}

}  // namespace plom
