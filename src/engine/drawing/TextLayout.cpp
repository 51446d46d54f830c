#include "TextLayout.h"

#include <optional>

#include "FontAtlas.h"
#include "RichText.h"
#include "Text.h"

namespace plom {
namespace {

constexpr char32_t ELLIPSIS = 0x2026;
constexpr float TOLERANCE = 1.0001f;  // for rounding errors: a text must fit into a box that was measured for it

struct PlacedLetter {
  StyledCharacter Character;
  const Letter* FontLetter;
  float Width;
  float Kerning;  // added before this letter, unless it starts a line
};

PlacedLetter LetterOf(const StyledCharacter& character, const PlacedLetter* before) {
  FontAtlas& atlas = FontAtlas::Instance();
  const Letter& fontLetter = atlas.Get(character.CodePoint, character.Style);
  const bool canKern = before && before->Character.Size == character.Size;
  return {character, &fontLetter, fontLetter.Advance * character.Size,
          canKern ? atlas.KerningBetween(*before->FontLetter, fontLetter) * character.Size : 0};
}

bool Contains(std::u32string_view letters, char32_t letter) { return letters.find(letter) != letters.npos; }

bool IsIdeograph(char32_t c) {
  return (c >= 0x2E80 && c <= 0x9FFF) || (c >= 0xAC00 && c <= 0xD7AF) || (c >= 0xF900 && c <= 0xFAFF) ||
         (c >= 0xFF00 && c <= 0xFFEF) || c >= 0x20000;
}

// Returns true if a line may end between these two letters.
bool CanBreakBetween(char32_t before, char32_t after) {
  constexpr std::u32string_view NEVER_FIRST =
      U"、。，．・：；！？」』）】〉》〕ー々ぁぃぅぇぉっゃゅょァィゥェォッャュョ,.:;!?)]}%";
  constexpr std::u32string_view NEVER_LAST = U"「『（【〈《〔([{";
  if (before == U' ') return true;
  if (after == U' ' || Contains(NEVER_FIRST, after) || Contains(NEVER_LAST, before)) return false;
  if (before == U'-') return after < U'0' || after > U'9';  // but not in "-5"
  return before == U'/' || IsIdeograph(before) || IsIdeograph(after);
}

struct Line {
  std::size_t First, End;  // indices of letters
  float Width;             // without trailing blanks
  float Size;              // font size of the largest letter
};

class LineBreaker {
 public:
  LineBreaker(const std::vector<PlacedLetter>& letters, const TextFormat& format)
      : _letters(letters), _format(format) {}

  // Returns where the line must end to fit into this width. Trailing blanks may exceed it.
  std::size_t FindEnd(float maximumWidth, const Line& line) const {
    std::size_t end = line.First;
    float width = 0, visibleWidth = 0;
    for (std::size_t i = line.First; i < line.End; ++i) {
      width += WidthOf(i, line.First);
      if (_letters[i].Character.CodePoint != U' ') visibleWidth = width;
      if (visibleWidth <= maximumWidth) end = i + 1;
    }
    return end;
  }

  Line MakeLine(std::size_t first, std::size_t end) const {
    Line line{first, end, 0, first < end ? 0 : SizeAt(first)};
    float width = 0;
    for (std::size_t i = first; i < end; ++i) {
      width += WidthOf(i, first);
      if (_letters[i].Character.CodePoint != U' ') line.Width = width;
      line.Size = std::max(line.Size, _letters[i].Character.Size);
    }
    return line;
  }

  std::vector<Line> Break(float maximumWidth) const {
    const bool wraps = _format.Wrap && maximumWidth > 0;
    std::vector<Line> lines;
    std::size_t first = 0, lastBreak = 0;
    float width = 0;
    for (std::size_t i = 0; i < _letters.size(); ++i) {
      const char32_t codePoint = _letters[i].Character.CodePoint;
      if (codePoint == U'\n') {
        lines.push_back(MakeLine(first, i));
        first = lastBreak = i + 1;
        width = 0;
        continue;
      }
      if (i > first && CanBreakBetween(_letters[i - 1].Character.CodePoint, codePoint)) lastBreak = i;
      width += WidthOf(i, first);
      if (!wraps || width <= maximumWidth * TOLERANCE || codePoint == U' ' || i == first) continue;
      const std::size_t end = lastBreak > first ? lastBreak : i;
      lines.push_back(MakeLine(first, end));
      first = lastBreak = end;
      width = 0;
      for (std::size_t j = first; j <= i; ++j) width += WidthOf(j, first);
    }
    lines.push_back(MakeLine(first, _letters.size()));
    return lines;
  }

 private:
  float WidthOf(std::size_t letter, std::size_t lineStart) const {
    return _letters[letter].Width + (letter > lineStart ? _letters[letter].Kerning : 0);
  }
  float SizeAt(std::size_t letter) const {
    return letter < _letters.size() ? _letters[letter].Character.Size : _format.Size;
  }

  const std::vector<PlacedLetter>& _letters;
  const TextFormat& _format;
};

PlacedLetter MakeEllipsis(const PlacedLetter& letter) {
  StyledCharacter dots = letter.Character;
  dots.CodePoint = ELLIPSIS;
  return LetterOf(dots, nullptr);
}

// Replaces the letters from `first` up to `end`, and any blanks beside them, by the ellipsis.
void ReplaceByEllipsis(std::vector<PlacedLetter>& letters, std::size_t first, std::size_t end, const Line& line,
                       PlacedLetter ellipsis) {
  const auto isBlank = [&](std::size_t letter) { return letters[letter].Character.CodePoint == U' '; };
  while (first > line.First && isBlank(first - 1)) --first;
  while (end < letters.size() && isBlank(end)) ++end;
  if (first < letters.size()) ellipsis.Character.Index = letters[first].Character.Index;
  if (end < letters.size()) letters[end].Kerning = 0;
  const auto at = [&](std::size_t letter) { return letters.begin() + static_cast<std::ptrdiff_t>(letter); };
  letters.insert(letters.erase(at(first), at(end)), ellipsis);
}

// Shortens the line so that it ends with an ellipsis. Removes all text after it.
void ShortenEnd(std::vector<PlacedLetter>& letters, Line& line, const LineBreaker& breaker, float maximumWidth) {
  if (letters.empty()) return;
  const PlacedLetter ellipsis = MakeEllipsis(letters[std::min(line.End, letters.size() - 1)]);
  const std::size_t end = maximumWidth > 0 ? breaker.FindEnd(maximumWidth - ellipsis.Width, line) : line.End;
  ReplaceByEllipsis(letters, end, letters.size(), line, ellipsis);
  line = breaker.MakeLine(line.First, letters.size());
}

// Puts the complete text on one line, with an ellipsis in place of its middle. Names often differ only at their end.
void ShortenMiddle(std::vector<PlacedLetter>& letters, Line& line, const LineBreaker& breaker, float maximumWidth) {
  const PlacedLetter ellipsis = MakeEllipsis(letters.front());
  const float availableWidth = maximumWidth - ellipsis.Width;
  std::size_t tailStart = letters.size();
  float width = 0;
  for (std::size_t i = tailStart; i-- > 0 && (width += letters[i].Width) <= availableWidth / 2;)
    if (letters[i].Width > 0) tailStart = i;  // never separates an accent from its letter
  const Line allLetters{0, letters.size(), 0, 0};
  const std::size_t end =
      breaker.FindEnd(availableWidth - breaker.MakeLine(tailStart, letters.size()).Width, allLetters);
  ReplaceByEllipsis(letters, std::min(end, tailStart), tailStart, allLetters, ellipsis);
  line = breaker.MakeLine(0, letters.size());
}

}  // namespace

Vector2 AlignedPoint(TextAlignment alignment, const Vector2& size) {
  const int index = static_cast<int>(alignment);
  return size * Vector2(static_cast<float>(index % 3) / 2, 1 - static_cast<float>(index / 3) / 2);
}

TextLayout LayOutText(std::string_view text, const TextFormat& format, const Vector2& box) {
  const FontAtlas& atlas = FontAtlas::Instance();
  const std::u32string codePoints = ToCodePoints(text);
  std::vector<PlacedLetter> letters;
  for (const StyledCharacter& character : ReadRichText(codePoints, format))
    letters.push_back(LetterOf(character, letters.empty() ? nullptr : &letters.back()));
  const LineBreaker breaker(letters, format);
  std::vector<Line> lines = breaker.Break(box.x);
  const auto heightOf = [&](const Line& line) { return line.Size * atlas.LineHeight(); };

  if (format.Overflow != TextFormat::TextOverflow::Overflow) {
    float height = heightOf(lines.front());
    std::size_t fittingLines = 1;
    while (fittingLines < lines.size() && (box.y <= 0 || height + heightOf(lines[fittingLines]) <= box.y * TOLERANCE))
      height += heightOf(lines[fittingLines++]);
    const bool isTooLong =
        fittingLines < lines.size() || (box.x > 0 && lines[fittingLines - 1].Width > box.x * TOLERANCE);
    lines.resize(fittingLines);
    if (isTooLong && format.Overflow == TextFormat::TextOverflow::Ellipsis) {
      // Numbers are shortened at the end, as their first digits matter most.
      const bool isNumber = codePoints.find_first_not_of(U"-+0123456789.,° ") == codePoints.npos;
      const bool isName = fittingLines == 1 && box.x > 0 && !isNumber && codePoints.find(U'\n') == codePoints.npos;
      (isName ? ShortenMiddle : ShortenEnd)(letters, lines.back(), breaker, box.x);
    }
  }

  TextLayout layout;
  layout.LineCount = static_cast<int>(lines.size());
  for (const Line& line : lines) layout.Size = {std::max(layout.Size.x, line.Width), layout.Size.y + heightOf(line)};
  const Vector2 area(box.x > 0 ? box.x : layout.Size.x, box.y > 0 ? box.y : layout.Size.y);
  float top = layout.Size.y + AlignedPoint(format.Alignment, area - layout.Size).y;

  std::vector<std::optional<Vector2>> carets(codePoints.size());
  Vector2 penPosition(0);
  for (const Line& line : lines) {
    const float height = heightOf(line);
    penPosition = {AlignedPoint(format.Alignment, area - line.Width).x, top - line.Size * atlas.Ascender()};
    for (std::size_t i = line.First; i < line.End; ++i) {
      const PlacedLetter& letter = letters[i];
      const float size = letter.Character.Size;
      if (i > line.First) penPosition.x += letter.Kerning;
      carets[static_cast<std::size_t>(letter.Character.Index)] = penPosition;
      if (letter.FontLetter->HasImage())
        layout.Glyphs.push_back({penPosition + letter.FontLetter->Minimum * size,
                                 penPosition + letter.FontLetter->Maximum * size, letter.FontLetter->AtlasMinimum,
                                 letter.FontLetter->AtlasMaximum, letter.Character.Tint, letter.Character.Index,
                                 penPosition.y});
      penPosition.x += letter.Width;
    }
    if (line.End < letters.size() && letters[line.End].Character.CodePoint == U'\n')
      carets[static_cast<std::size_t>(letters[line.End].Character.Index)] = penPosition;
    top -= height;
  }
  layout.Carets.assign(codePoints.size() + 1, penPosition);
  for (std::size_t i = codePoints.size(); i-- > 0;)  // tags and removed letters get the caret of the next letter
    layout.Carets[i] = carets[i].value_or(layout.Carets[i + 1]);
  return layout;
}

Vector2 MeasureText(std::string_view text, const TextFormat& format, float maximumWidth) {
  return LayOutText(text, format, {maximumWidth, 0}).Size;
}

}  // namespace plom
