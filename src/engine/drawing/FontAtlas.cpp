/*
 * Draws letters on demand into one growing image of distance fields and remembers where each one
 * is. Get() looks up a code point and style; a new pair goes to FindOrDrawLetter(), which picks a
 * font that has the letter. DrawLetter() flattens its outline to edges, reserves a place in the
 * atlas and copies the distance field there. Sizes and advances are stored in ems, so they apply
 * to text of any size. Each reserved place is also recorded as changed rows, from which users of
 * the atlas can tell what to update.
 */
#include "FontAtlas.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include FT_TRUETYPE_TABLES_H

#include <stdexcept>

#include "DistanceField.h"
#include "EngineLog.h"
#include "Graphics.h"
#include "InterfaceLetters.h"
#include "Kerning.h"

namespace plom {
namespace {

constexpr int GROWTH_ROWS = 512;                     // pixel rows by which the atlas grows
constexpr int MAXIMUM_HEIGHT = 8192;                 // enough for about 4,000 letters
// This is 2048 rows, so other letters must end at row 6144.
constexpr int RESERVED_HEIGHT = MAXIMUM_HEIGHT / 4;  // reserved for letters of the application's own texts
constexpr char32_t FALLBACK_LETTER = U'□';
// The order matters: the first four fonts are indexed by the value of FontStyle, the last two by
// the constants below.
constexpr std::array FONT_FILES{"Roboto-Regular.ttf",    "Roboto-Bold.ttf",           "Roboto-Italic.ttf",
                                "Roboto-BoldItalic.ttf", "DroidSansFallbackFull.ttf", "Symbola.ttf"};
constexpr int ASIAN_FONT_INDEX = 4, SYMBOL_FONT_INDEX = 5;

// Returns true for code points without an image of their own: joiners, and modifiers such as skin colours.
bool IsInvisible(char32_t codePoint) {
  const auto isWithin = [=](char32_t first, char32_t last) { return codePoint >= first && codePoint <= last; };
  return isWithin(0x200B, 0x200D) || isWithin(0xFE00, 0xFE0F) || isWithin(0x1F3FB, 0x1F3FF);
}

// Converts the curves of an outline to straight edges.
class Flattener {
 public:
  std::vector<OutlineEdge> Edges;

  explicit Flattener(FT_Outline& outline) {
    // The zeroed fields for shift and delta make FreeType pass the coordinates unchanged. The
    // callbacks return 0, as another value would stop the decomposition.
    FT_Outline_Funcs outlineCallbacks{};
    outlineCallbacks.move_to = [](const FT_Vector* to, void* self) {
      return static_cast<Flattener*>(self)->MoveTo(*to);
    };
    outlineCallbacks.line_to = [](const FT_Vector* to, void* self) {
      return static_cast<Flattener*>(self)->AddEdge(ToPixels(*to));
    };
    outlineCallbacks.conic_to = [](const FT_Vector* control, const FT_Vector* to, void* self) {
      // A quadratic curve has one control point. It is passed twice, and AddCurve() ignores the
      // second one.
      return static_cast<Flattener*>(self)->AddCurve(ToPixels(*control), ToPixels(*control), ToPixels(*to), false);
    };
    outlineCallbacks.cubic_to = [](const FT_Vector* control, const FT_Vector* control2, const FT_Vector* to,
                                   void* self) {
      return static_cast<Flattener*>(self)->AddCurve(ToPixels(*control), ToPixels(*control2), ToPixels(*to), true);
    };
    FT_Outline_Decompose(&outline, &outlineCallbacks, this);
  }

 private:
  static Vector2 ToPixels(const FT_Vector& point) {
    // FreeType gives outline coordinates in 1/64 pixel.
    constexpr float UNITS_PER_PIXEL = 64;
    return Vector2(point.x, point.y) / UNITS_PER_PIXEL;
  }
  int MoveTo(const FT_Vector& to) {
    _penPosition = ToPixels(to);
    return 0;
  }
  int AddEdge(const Vector2& to) {
    if (to != _penPosition) Edges.push_back({_penPosition, to});
    _penPosition = to;
    return 0;
  }
  int AddCurve(const Vector2& control, const Vector2& control2, const Vector2& to, bool isCubic) {
    constexpr int EDGES_PER_CURVE = 6;
    // Must be a copy, since AddEdge() moves the pen while the curve is still being computed from
    // its start.
    const Vector2 from = _penPosition;
    for (int i = 1; i <= EDGES_PER_CURVE; ++i) {
      // The last step has t = 1 and s = 0, so the curve ends exactly at its end point and the
      // outline has no gap. At i = 3, a quadratic curve weighs its points by 0.25, 0.5 and 0.25.
      const float t = static_cast<float>(i) / EDGES_PER_CURVE, s = 1 - t;
      AddEdge(isCubic ? from * (s * s * s) + control * (3 * s * s * t) + control2 * (3 * s * t * t) + to * (t * t * t)
                      : from * (s * s) + control * (2 * s * t) + to * (t * t));
    }
    return 0;
  }
  Vector2 _penPosition{0};
};

}  // namespace

struct FontAtlas::Fonts {
  FT_Library Library = nullptr;
  std::vector<FT_Face> Faces;
  std::vector<Kerning> KerningTables;

  Fonts() {
    if (FT_Init_FreeType(&Library) != 0) throw std::runtime_error("The font library cannot be started.");
    try {
      for (const char* file : FONT_FILES) LoadFont(ResourceFolder() / "Fonts" / file);
    } catch (...) {
      // The destructor does not run if the constructor throws, so the library must be released
      // here.
      FT_Done_FreeType(Library);
      throw;
    }
  }
  // This also frees the faces, which belong to the library.
  ~Fonts() { FT_Done_FreeType(Library); }

  void LoadFont(const std::filesystem::path& path) {
    FT_Face face = nullptr;
    if (FT_New_Face(Library, path.c_str(), 0, &face) != 0 || !FT_IS_SCALABLE(face))
      throw std::runtime_error("The font " + path.string() + " is missing or damaged.");
    FT_Set_Pixel_Sizes(face, 0, EM_PIXELS);
    Faces.push_back(face);
    constexpr FT_ULong KERNING_TABLE_TAG = FT_MAKE_TAG('G', 'P', 'O', 'S');
    FT_ULong tableSize = 0;
    std::vector<std::uint8_t> kerningTable;
    // The first call has no buffer and returns only the size; the second one fills the buffer. A
    // font without this table gets an empty one, so that Faces and KerningTables keep the same
    // indices.
    if (FT_Load_Sfnt_Table(face, KERNING_TABLE_TAG, 0, nullptr, &tableSize) == 0) {
      kerningTable.resize(tableSize);
      FT_Load_Sfnt_Table(face, KERNING_TABLE_TAG, 0, kerningTable.data(), &tableSize);
    }
    KerningTables.emplace_back(std::move(kerningTable));
  }
};

FontAtlas& FontAtlas::Instance() {
  static auto* atlas = new FontAtlas;  // never destroyed, as texts may be laid out until the process ends
  return *atlas;
}

FontAtlas::FontAtlas() : _fonts(std::make_unique<Fonts>()) {
  const FT_Face regularFace = _fonts->Faces.front();
  const auto unitsPerEm = static_cast<float>(regularFace->units_per_EM);
  // The line metrics come from the regular font and are used for the other fonts too.
  _ascender = static_cast<float>(regularFace->ascender) / unitsPerEm;
  _lineHeight = static_cast<float>(regularFace->height) / unitsPerEm;
  _pixels.assign(static_cast<std::size_t>(WIDTH) * GROWTH_ROWS, 0);
}

FontAtlas::~FontAtlas() = default;

const Letter& FontAtlas::Get(char32_t codePoint, FontStyle style) {
  // The style takes the lowest two bits, so it must be 0 to 3: code point 65 with style 1 gives 65
  // * 4 + 1 = 261.
  const std::uint32_t key = static_cast<std::uint32_t>(codePoint) << 2 | static_cast<std::uint32_t>(style);
  const auto [entry, isNew] = _lettersByCodePoint.try_emplace(key);
  // The map stores a pointer to the letter in _lettersByGlyph, so letters must keep their address
  // when more are added.
  if (isNew) entry->second = &FindOrDrawLetter(codePoint, style);
  Letter& letter = *entry->second;
  // Letters of the application's own texts have reserved space. After a change of language, a letter that did not fit
  // may belong to these texts, so the atlas tries to draw it again.
  if (letter.DidNotFit && IsInterfaceLetter(codePoint)) DrawLetter(letter, true);
  return letter;
}

float FontAtlas::KerningBetween(const Letter& left, const Letter& right) const {
  // Glyph indices have a meaning only within their own font, so letters of different fonts have no
  // kerning.
  if (left.FontIndex != right.FontIndex) return 0;
  const auto fontIndex = static_cast<std::size_t>(left.FontIndex);
  // Converts font units to ems: -50 units in a font with 1000 units per em give -0.05.
  return static_cast<float>(_fonts->KerningTables[fontIndex].AdjustmentBetween(left.GlyphIndex, right.GlyphIndex)) /
         _fonts->Faces[fontIndex]->units_per_EM;
}

Letter& FontAtlas::FindOrDrawLetter(char32_t codePoint, FontStyle style) {
  if (IsInvisible(codePoint)) return _invisibleLetter;
  int fontIndex = 0;
  unsigned glyphIndex = 0;
  // Tries the font of the style, then the Asian font, then the symbol font, and at last the
  // fallback letter. FreeType returns glyph 0 for letters that a font lacks. If even the fallback
  // is lacking, glyph 0 of the symbol font is used.
  for (const auto& [candidateCodePoint, candidateFontIndex] :
       {std::pair(codePoint, static_cast<int>(style)), std::pair(codePoint, ASIAN_FONT_INDEX),
        std::pair(codePoint, SYMBOL_FONT_INDEX), std::pair(FALLBACK_LETTER, SYMBOL_FONT_INDEX)}) {
    fontIndex = candidateFontIndex;
    glyphIndex = FT_Get_Char_Index(_fonts->Faces[static_cast<std::size_t>(fontIndex)], candidateCodePoint);
    if (glyphIndex != 0) break;
  }
  // The key is the glyph and the font, not the code point, so code points with the same image
  // share one place in the atlas. All letters that end at the fallback share its box. Glyph 36 of
  // font 4 has the key 36 * 256 + 4 = 9220.
  const auto [entry, isNew] =
      _lettersByGlyph.try_emplace(std::uint64_t{glyphIndex} << 8 | static_cast<std::uint64_t>(fontIndex));
  Letter& letter = entry->second;
  letter.FontIndex = fontIndex;
  letter.GlyphIndex = glyphIndex;
  if (isNew) DrawLetter(letter, IsInterfaceLetter(codePoint));
  return letter;
}

void FontAtlas::DrawLetter(Letter& letter, bool isInterfaceLetter) {
  const FT_Face face = _fonts->Faces[static_cast<std::size_t>(letter.FontIndex)];
  if (FT_Load_Glyph(face, letter.GlyphIndex, FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP) != 0) return;
  constexpr float FIXED_POINT_ONE = 65536;
  // The advance is a 16.16 fixed-point number of pixels: 1966080 / 65536 = 30 pixels. It is set
  // before the check for an empty outline, so that a space still takes up its width.
  letter.Advance = static_cast<float>(face->glyph->linearHoriAdvance) / FIXED_POINT_ONE / EM_PIXELS;

  Flattener outline(face->glyph->outline);
  if (outline.Edges.empty()) return;
  Vector2 imageMinimum = outline.Edges.front().From, imageMaximum = imageMinimum;
  for (const OutlineEdge& edge : outline.Edges) {
    imageMinimum = glm::min(imageMinimum, glm::min(edge.From, edge.To));
    imageMaximum = glm::max(imageMaximum, glm::max(edge.From, edge.To));
  }
  // The margin leaves room for the distances to fade out around the shape. With a spread of 4, an
  // outline from x = 1.3 to 20.6 gets an image from -3 to 25, which is 28 pixels wide.
  imageMinimum = glm::floor(imageMinimum) - static_cast<float>(SPREAD_PIXELS);
  imageMaximum = glm::ceil(imageMaximum) + static_cast<float>(SPREAD_PIXELS);
  // Moves the outline so that the image starts at (0, 0), as MakeDistanceField() expects.
  for (OutlineEdge& edge : outline.Edges) edge = {edge.From - imageMinimum, edge.To - imageMinimum};
  const int imageWidth = static_cast<int>(imageMaximum.x - imageMinimum.x),
            imageHeight = static_cast<int>(imageMaximum.y - imageMinimum.y);
  letter.ImageMinimum = imageMinimum / static_cast<float>(EM_PIXELS);
  letter.ImageMaximum = imageMaximum / static_cast<float>(EM_PIXELS);
  letter.DidNotFit = !ReserveSpace(letter, imageWidth, imageHeight, isInterfaceLetter);
  if (letter.DidNotFit) return;

  const std::vector<std::uint8_t> distanceField =
      MakeDistanceField(outline.Edges, imageWidth, imageHeight, SPREAD_PIXELS);
  const auto firstColumn = static_cast<std::ptrdiff_t>(letter.AtlasMinimum.x),
             firstRow = static_cast<std::ptrdiff_t>(letter.AtlasMinimum.y);
  for (int row = 0; row < imageHeight; ++row)
    std::copy_n(distanceField.begin() + static_cast<std::ptrdiff_t>(row) * imageWidth, imageWidth,
                _pixels.begin() + (firstRow + row) * WIDTH + firstColumn);
}

// Finds space for a letter's image and stores its position in the letter. The atlas is filled in rows of letters, from
// left to right. Returns false if the atlas has no space for this letter.
bool FontAtlas::ReserveSpace(Letter& letter, int imageWidth, int imageHeight, bool isInterfaceLetter) {
  constexpr int GAP_PIXELS = 1;
  const bool fitsLetterRow = _letterRowWidth + imageWidth <= WIDTH;
  // The new row is only computed here and stored after the check, so a letter that does not fit
  // leaves the current row as it is for narrower or lower ones.
  const int letterRowBottom = fitsLetterRow ? _letterRowBottom : _letterRowBottom + _letterRowHeight + GAP_PIXELS;
  if (imageWidth > WIDTH ||
      letterRowBottom + imageHeight > MAXIMUM_HEIGHT - (isInterfaceLetter ? 0 : RESERVED_HEIGHT)) {
    // The flag limits the warning to one, though many letters may fail.
    if (!std::exchange(_hasLoggedFullAtlas, true))
      WriteLog(LogKind::Warning, "There is no room for more letters; some stay blank.");
    return false;
  }
  if (!fitsLetterRow) _letterRowBottom = letterRowBottom, _letterRowHeight = _letterRowWidth = 0;
  _letterRowHeight = std::max(_letterRowHeight, imageHeight);
  // New pixel rows are appended at the end, so the letters already drawn keep their positions. The
  // added zeros mean "far outside the outline".
  while (_letterRowBottom + _letterRowHeight > Height())
    _pixels.resize(_pixels.size() + static_cast<std::size_t>(WIDTH) * GROWTH_ROWS, 0);
  letter.AtlasMinimum = {_letterRowWidth, _letterRowBottom};
  letter.AtlasMaximum = letter.AtlasMinimum + Vector2(imageWidth, imageHeight);
  // The list is never shortened here, so its length can serve as a version number for
  // ChangedRowsSince().
  _changedRows.emplace_back(_letterRowBottom, _letterRowBottom + imageHeight);
  _letterRowWidth += imageWidth + GAP_PIXELS;
  return true;
}

std::pair<int, int> FontAtlas::ChangedRowsSince(std::uint32_t version) const {
  // Starts with an empty range that any change replaces. The version is the number of changes
  // already seen: after (0, 40), (0, 30) and (41, 80), version 2 gives (41, 80). The second number
  // is the row after the last changed one, and (0, 0) means that nothing has changed.
  std::pair<int, int> rows(Height(), 0);
  for (std::size_t i = version; i < _changedRows.size(); ++i)
    rows = {std::min(rows.first, _changedRows[i].first), std::max(rows.second, _changedRows[i].second)};
  return rows.first < rows.second ? rows : std::pair(0, 0);
}

}  // namespace plom
