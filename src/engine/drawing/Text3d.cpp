#include "Text3d.h"

#include <numeric>

#include "DrawList.h"
#include "FontAtlas.h"
#include "Text.h"

namespace plom {
namespace {

constexpr char32_t ELLIPSIS = 0x2026;

struct StyledLetter {
  char32_t CodePoint;
  int Index;  // in the text as given
  FontStyle Style;
  Colour Tint;
  float Size;
  const Letter* Form;
  float Width() const { return Form->Advance * Size; }
};

StyledLetter Styled(char32_t codePoint, int index, FontStyle style, Colour tint, float size) {
  return {codePoint, index, style, tint, size, &FontAtlas::Instance().Get(codePoint, style)};
}

// Reads the tags <b>, <i>, <color=…> and <size=…>; anything else in angle brackets is text.
class RichTextReader {
 public:
  explicit RichTextReader(const TextFormat& format) : _format(format) {
    _isBold = format.Style == FontStyle::Bold || format.Style == FontStyle::BoldItalic;
    _isItalic = format.Style == FontStyle::Italic || format.Style == FontStyle::BoldItalic;
  }

  std::vector<StyledLetter> Read(const std::u32string& text) {
    std::vector<StyledLetter> letters;
    for (std::size_t i = 0; i < text.size(); ++i) {
      if (_format.RichText && text[i] == U'<') {
        const auto end = text.find(U'>', i);
        if (end != std::u32string::npos && Apply(FromCodePoints(std::u32string_view(text).substr(i + 1, end - i - 1)))) {
          i = end;
          continue;
        }
      }
      if (text[i] == U'\r') continue;
      const Colour tint = _colours.empty() ? _format.Tint : _colours.back();
      const float size = _sizes.empty() ? _format.Size : _sizes.back();
      const auto style = static_cast<FontStyle>((_isBold ? 1 : 0) + (_isItalic ? 2 : 0));
      letters.push_back(Styled(text[i], static_cast<int>(i), style, tint, size));
    }
    return letters;
  }

 private:
  bool Apply(const std::string& tag) {
    if (tag == "b") return _isBold = true;
    if (tag == "i") return _isItalic = true;
    if (tag == "/b") return !(_isBold = false);
    if (tag == "/i") return !(_isItalic = false);
    if (tag.starts_with("color=")) {
      const auto colour = ParseColour(Trim(std::string_view(tag).substr(6)));
      if (colour) _colours.push_back(*colour);
      return colour.has_value();
    }
    if (tag.starts_with("size=")) {
      const auto size = ParseDouble(std::string_view(tag).substr(5));
      if (size) _sizes.push_back(static_cast<float>(*size));
      return size.has_value();
    }
    if (tag == "/color" && !_colours.empty()) return _colours.pop_back(), true;
    if (tag == "/size" && !_sizes.empty()) return _sizes.pop_back(), true;
    return false;
  }

  const TextFormat& _format;
  bool _isBold, _isItalic;
  std::vector<Colour> _colours;
  std::vector<float> _sizes;
};

bool IsIdeograph(char32_t c) { return (c >= 0x2E80 && c <= 0x9FFF) || (c >= 0xAC00 && c <= 0xD7AF) || (c >= 0xF900 && c <= 0xFAFF) || c >= 0x20000; }

// Whether a line may end between two letters.
bool MayBreak(char32_t before, char32_t after) {
  constexpr std::u32string_view NEVER_FIRST = U"、。，．」』）！？ー";
  if (NEVER_FIRST.find(after) != std::u32string_view::npos) return false;
  return before == U' ' || before == U'-' || before == U'/' || IsIdeograph(before) || IsIdeograph(after);
}

struct Line {
  std::size_t First, End;  // letters
  float Width;             // without blanks at the end
  float Size;              // of the largest letter
};

Line MakeLine(const std::vector<StyledLetter>& letters, std::size_t first, std::size_t end, float defaultSize) {
  Line line{first, end, 0, 0};
  float width = 0;
  for (std::size_t i = first; i < end; ++i) {
    width += letters[i].Width();
    if (letters[i].CodePoint != U' ') line.Width = width;
    line.Size = std::max(line.Size, letters[i].Size);
  }
  if (line.Size == 0) line.Size = defaultSize;
  return line;
}

std::vector<Line> BreakLines(const std::vector<StyledLetter>& letters, const TextFormat& format, float maximumWidth) {
  std::vector<Line> lines;
  std::size_t first = 0, lastBreak = 0;
  float width = 0;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    if (letters[i].CodePoint == U'\n') {
      lines.push_back(MakeLine(letters, first, i, format.Size));
      first = lastBreak = i + 1;
      width = 0;
      continue;
    }
    if (i > first && MayBreak(letters[i - 1].CodePoint, letters[i].CodePoint)) lastBreak = i;
    width += letters[i].Width();
    const bool isTooLong = format.Wrap && maximumWidth > 0 && width > maximumWidth && letters[i].CodePoint != U' ' && i > first;
    if (!isTooLong) continue;
    const std::size_t end = lastBreak > first ? lastBreak : i;
    lines.push_back(MakeLine(letters, first, end, format.Size));
    first = lastBreak = end;
    width = 0;
    for (std::size_t j = end; j <= i; ++j) width += letters[j].Width();
  }
  lines.push_back(MakeLine(letters, first, letters.size(), format.Size));
  return lines;
}

// Shortens the last line that fits so that an ellipsis has room.
void EndWithEllipsis(std::vector<StyledLetter>& letters, Line& line, float maximumWidth) {
  const StyledLetter model = letters.empty() ? StyledLetter{} : letters[std::min(line.First, letters.size() - 1)];
  if (!model.Form) return;
  StyledLetter dots = Styled(ELLIPSIS, model.Index, model.Style, model.Tint, model.Size);
  std::size_t end = line.End;
  float width = 0;
  for (std::size_t i = line.First; i < end; ++i) width += letters[i].Width();
  while (end > line.First && maximumWidth > 0 && width + dots.Width() > maximumWidth) width -= letters[--end].Width();
  if (end < letters.size()) dots.Index = letters[end].Index;
  letters.erase(letters.begin() + static_cast<std::ptrdiff_t>(end), letters.end());
  letters.push_back(dots);
  line = MakeLine(letters, line.First, letters.size(), dots.Size);
}

float HorizontalShare(TextAlignment alignment) { return static_cast<float>(static_cast<int>(alignment) % 3) / 2; }
float VerticalShare(TextAlignment alignment) { return 1 - static_cast<float>(static_cast<int>(alignment) / 3) / 2; }

}  // namespace

TextLayout LayOutText(std::string_view text, const TextFormat& format, const Vector2& box) {
  const FontAtlas& atlas = FontAtlas::Instance();
  const std::u32string points = ToCodePoints(text);
  std::vector<StyledLetter> letters = RichTextReader(format).Read(points);
  std::vector<Line> lines = BreakLines(letters, format, box.x);
  const auto heightOf = [&](const Line& line) { return line.Size * atlas.LineHeight() * format.LineSpacing; };

  if (format.Overflow != TextFormat::TextOverflow::Overflow && (box.y > 0 || box.x > 0)) {
    float height = 0;
    std::size_t fitting = 0;
    while (fitting < lines.size() && (box.y <= 0 || fitting == 0 || height + heightOf(lines[fitting]) <= box.y * 1.001f))
      height += heightOf(lines[fitting++]);
    const bool isTooWide = !format.Wrap && box.x > 0 && lines[fitting - 1].Width > box.x;
    const bool isCut = fitting < lines.size() || isTooWide;
    lines.resize(fitting);
    if (isCut && format.Overflow == TextFormat::TextOverflow::Ellipsis) EndWithEllipsis(letters, lines.back(), box.x);
  }

  TextLayout layout;
  layout.LineCount = static_cast<int>(lines.size());
  for (const Line& line : lines) layout.Size = {std::max(layout.Size.x, line.Width), layout.Size.y + heightOf(line)};
  layout.Carets.assign(points.size() + 1, Vector2(-1));

  const Vector2 room(box.x > 0 ? box.x : layout.Size.x, box.y > 0 ? box.y : layout.Size.y);
  float top = layout.Size.y + (room.y - layout.Size.y) * VerticalShare(format.Alignment);
  Vector2 pen(0);
  for (const Line& line : lines) {
    const float height = heightOf(line);
    const float slack = height - line.Size * atlas.LineHeight();
    pen = {(room.x - line.Width) * HorizontalShare(format.Alignment), top - slack / 2 - line.Size * atlas.Ascender()};
    for (std::size_t i = line.First; i < line.End; ++i) {
      const StyledLetter& letter = letters[i];
      layout.Carets[static_cast<std::size_t>(letter.Index)] = pen;
      if (letter.Form->AtlasMaximum.x > 0)
        layout.Glyphs.push_back({pen + letter.Form->Minimum * letter.Size, pen + letter.Form->Maximum * letter.Size,
                                 letter.Form->AtlasMinimum, letter.Form->AtlasMaximum, letter.Tint, letter.Index});
      pen.x += letter.Width();
    }
    if (line.End < letters.size()) layout.Carets[static_cast<std::size_t>(letters[line.End].Index)] = pen;  // before a line feed
    top -= height;
  }
  layout.Carets.back() = pen;
  for (std::size_t i = layout.Carets.size() - 1; i-- > 0;)  // tags and what was cut take the next place
    if (layout.Carets[i].x < 0 && layout.Carets[i].y == -1) layout.Carets[i] = layout.Carets[i + 1];
  return layout;
}

Vector2 MeasureText(std::string_view text, const TextFormat& format, float maximumWidth) {
  return LayOutText(text, format, {maximumWidth, 0}).Size;
}

TextRenderer::TextRenderer() {
  SetSharedMaterial(std::make_shared<Material>("Text"));
  _format.Size = 0.2f;
  _format.Alignment = TextAlignment::Centre;
  _format.Wrap = false;
}

void TextRenderer::SetText(std::string text) {
  if (text == _text) return;
  _text = std::move(text);
  LayOut();
}

void TextRenderer::SetFormat(TextFormat format) {
  _format = std::move(format);
  LayOut();
}

void TextRenderer::SetColour(Colour colour) { OwnMaterial().SetMainColour(colour); }

// The aligned point of the text lies at the object's own.
void TextRenderer::LayOut() {
  const TextLayout layout = LayOutText(_text, _format, Vector2(0));
  const Vector2 anchor(layout.Size.x * HorizontalShare(_format.Alignment), layout.Size.y * VerticalShare(_format.Alignment));
  MeshData data;
  for (const Glyph& glyph : layout.Glyphs) {
    const auto first = static_cast<std::uint32_t>(data.Positions.size());
    for (const Vector2 corner : {Vector2(0, 0), Vector2(0, 1), Vector2(1, 1), Vector2(1, 0)}) {
      data.Positions.emplace_back(glm::mix(glyph.Minimum, glyph.Maximum, corner) - anchor, 0);
      data.Uv0.emplace_back(glm::mix(glyph.UvMinimum, glyph.UvMaximum, corner), 0, 0);
      data.Colours.push_back(glyph.Tint);
    }
    for (const std::uint32_t index : {0u, 1u, 2u, 0u, 2u, 3u}) data.Indices().push_back(first + index);
  }
  _mesh = std::make_shared<Mesh>(std::move(data));
  _bounds = {{-anchor.x, -anchor.y, 0}, {layout.Size.x - anchor.x, layout.Size.y - anchor.y, 0}};
}

Bounds TextRenderer::WorldBounds() const { return _bounds.Transformed(Object().LocalToWorld()); }

void TextRenderer::AddTo(DrawList& list) const {
  if (_mesh && !_text.empty()) list.Add(*this, *_mesh, Object().LocalToWorld());
}

void TextRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  Renderer::CopyTo(copy, map);
  auto& text = static_cast<TextRenderer&>(copy);
  text._text = _text;
  text._format = _format;
  text.LayOut();
}

}  // namespace plom
