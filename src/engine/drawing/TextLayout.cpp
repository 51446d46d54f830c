#include "TextLayout.h"

#include <optional>

#include "FontAtlas.h"
#include "RichText.h"
#include "Text.h"

namespace plom {
namespace {

constexpr char32_t ELLIPSIS = 0x2026;
constexpr float ROUNDING = 1.0001f;  // a text fits into a box that was measured for it

struct PlacedLetter {
  StyledCharacter Character;
  const Letter* Form;
  float Width;
  float Kerning;  // to the letter before, on the same line
};

PlacedLetter LetterOf(const StyledCharacter& character, const PlacedLetter* before) {
  FontAtlas& atlas = FontAtlas::Instance();
  const Letter& form = atlas.Get(character.CodePoint, character.Style);
  const bool canKern = before && before->Character.Size == character.Size;
  return {character, &form, form.Advance * character.Size,
          canKern ? atlas.KerningBetween(*before->Form, form) * character.Size : 0};
}

bool Contains(std::u32string_view letters, char32_t letter) { return letters.find(letter) != letters.npos; }

bool IsIdeograph(char32_t c) {
  return (c >= 0x2E80 && c <= 0x9FFF) || (c >= 0xAC00 && c <= 0xD7AF) || (c >= 0xF900 && c <= 0xFAFF) ||
         (c >= 0xFF00 && c <= 0xFFEF) || c >= 0x20000;
}

// Whether a line may end between two letters.
bool MayBreak(char32_t before, char32_t after) {
  constexpr std::u32string_view NEVER_FIRST =
      U"、。，．・：；！？」』）】〉》〕ー々ぁぃぅぇぉっゃゅょァィゥェォッャュョ,.:;!?)]}%";
  constexpr std::u32string_view NEVER_LAST = U"「『（【〈《〔([{";
  if (before == U' ') return true;
  if (after == U' ' || Contains(NEVER_FIRST, after) || Contains(NEVER_LAST, before)) return false;
  if (before == U'-') return after < U'0' || after > U'9';  // but not within -5
  return before == U'/' || IsIdeograph(before) || IsIdeograph(after);
}

struct Line {
  std::size_t First, End;  // letters
  float Width;             // without blanks at the end
  float Size;              // of the largest letter
};

class LineBreaker {
 public:
  LineBreaker(const std::vector<PlacedLetter>& letters, const TextFormat& format)
      : _letters(letters), _format(format) {}

  // Where a line must end to be no wider than that, but for blanks.
  std::size_t EndWithin(float maximumWidth, const Line& line) const {
    std::size_t end = line.First;
    float width = 0, seen = 0;
    for (std::size_t i = line.First; i < line.End; ++i) {
      width += WidthOf(i, line.First);
      if (_letters[i].Character.CodePoint != U' ') seen = width;
      if (seen <= maximumWidth) end = i + 1;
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
    const bool canWrap = _format.Wrap && maximumWidth > 0;
    std::vector<Line> lines;
    std::size_t first = 0, lastBreak = 0;
    float width = 0;
    for (std::size_t i = 0; i < _letters.size(); ++i) {
      const char32_t point = _letters[i].Character.CodePoint;
      if (point == U'\n') {
        lines.push_back(MakeLine(first, i));
        first = lastBreak = i + 1;
        width = 0;
        continue;
      }
      if (i > first && MayBreak(_letters[i - 1].Character.CodePoint, point)) lastBreak = i;
      width += WidthOf(i, first);
      if (!canWrap || width <= maximumWidth * ROUNDING || point == U' ' || i == first) continue;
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

PlacedLetter EllipsisLike(const PlacedLetter& letter) {
  StyledCharacter dots = letter.Character;
  dots.CodePoint = ELLIPSIS;
  return LetterOf(dots, nullptr);
}

// The ellipsis takes the place of the line's letters from the first up to the end, and of blanks beside them.
void Replace(std::vector<PlacedLetter>& letters, std::size_t first, std::size_t end, const Line& line,
             PlacedLetter ellipsis) {
  const auto isBlank = [&](std::size_t letter) { return letters[letter].Character.CodePoint == U' '; };
  while (first > line.First && isBlank(first - 1)) --first;
  while (end < letters.size() && isBlank(end)) ++end;
  if (first < letters.size()) ellipsis.Character.Index = letters[first].Character.Index;
  if (end < letters.size()) letters[end].Kerning = 0;
  const auto at = [&](std::size_t letter) { return letters.begin() + static_cast<std::ptrdiff_t>(letter); };
  letters.insert(letters.erase(at(first), at(end)), ellipsis);
}

// What follows the line is gone.
void CutEnd(std::vector<PlacedLetter>& letters, Line& line, const LineBreaker& breaker, float maximumWidth) {
  if (letters.empty()) return;
  const PlacedLetter ellipsis = EllipsisLike(letters[std::min(line.End, letters.size() - 1)]);
  const std::size_t end = maximumWidth > 0 ? breaker.EndWithin(maximumWidth - ellipsis.Width, line) : line.End;
  Replace(letters, end, letters.size(), line, ellipsis);
  line = breaker.MakeLine(line.First, letters.size());
}

// Names differ at their end: all of the text becomes one line, without its middle.
void CutMiddle(std::vector<PlacedLetter>& letters, Line& line, const LineBreaker& breaker, float maximumWidth) {
  const PlacedLetter ellipsis = EllipsisLike(letters.front());
  const float room = maximumWidth - ellipsis.Width;
  std::size_t tail = letters.size();
  float width = 0;
  for (std::size_t i = tail; i-- > 0 && (width += letters[i].Width) <= room / 2;)
    if (letters[i].Width > 0) tail = i;  // an accent stays with its letter
  const Line whole{0, letters.size(), 0, 0};
  const std::size_t end = breaker.EndWithin(room - breaker.MakeLine(tail, letters.size()).Width, whole);
  Replace(letters, std::min(end, tail), tail, whole, ellipsis);
  line = breaker.MakeLine(0, letters.size());
}

}  // namespace

Vector2 AlignedPoint(TextAlignment alignment, const Vector2& size) {
  const int place = static_cast<int>(alignment);
  return size * Vector2(static_cast<float>(place % 3) / 2, 1 - static_cast<float>(place / 3) / 2);
}

TextLayout LayOutText(std::string_view text, const TextFormat& format, const Vector2& box) {
  const FontAtlas& atlas = FontAtlas::Instance();
  const std::u32string points = ToCodePoints(text);
  std::vector<PlacedLetter> letters;
  for (const StyledCharacter& character : ReadRichText(points, format))
    letters.push_back(LetterOf(character, letters.empty() ? nullptr : &letters.back()));
  const LineBreaker breaker(letters, format);
  std::vector<Line> lines = breaker.Break(box.x);
  const auto heightOf = [&](const Line& line) { return line.Size * atlas.LineHeight(); };

  if (format.Overflow != TextFormat::TextOverflow::Overflow) {
    float height = heightOf(lines.front());
    std::size_t fitting = 1;
    while (fitting < lines.size() && (box.y <= 0 || height + heightOf(lines[fitting]) <= box.y * ROUNDING))
      height += heightOf(lines[fitting++]);
    const bool isCut = fitting < lines.size() || (box.x > 0 && lines[fitting - 1].Width > box.x * ROUNDING);
    lines.resize(fitting);
    if (isCut && format.Overflow == TextFormat::TextOverflow::Ellipsis) {
      // Of a number the first digits count most.
      const bool isNumber = points.find_first_not_of(U"-+0123456789.,° ") == points.npos;
      const bool isName = fitting == 1 && box.x > 0 && !isNumber && points.find(U'\n') == points.npos;
      (isName ? CutMiddle : CutEnd)(letters, lines.back(), breaker, box.x);
    }
  }

  TextLayout layout;
  layout.LineCount = static_cast<int>(lines.size());
  for (const Line& line : lines) layout.Size = {std::max(layout.Size.x, line.Width), layout.Size.y + heightOf(line)};
  const Vector2 room(box.x > 0 ? box.x : layout.Size.x, box.y > 0 ? box.y : layout.Size.y);
  float top = layout.Size.y + AlignedPoint(format.Alignment, room - layout.Size).y;

  std::vector<std::optional<Vector2>> carets(points.size());
  Vector2 pen(0);
  for (const Line& line : lines) {
    const float height = heightOf(line);
    pen = {AlignedPoint(format.Alignment, room - line.Width).x, top - line.Size * atlas.Ascender()};
    for (std::size_t i = line.First; i < line.End; ++i) {
      const PlacedLetter& letter = letters[i];
      const float size = letter.Character.Size;
      if (i > line.First) pen.x += letter.Kerning;
      carets[static_cast<std::size_t>(letter.Character.Index)] = pen;
      if (letter.Form->HasPicture())
        layout.Glyphs.push_back({pen + letter.Form->Minimum * size, pen + letter.Form->Maximum * size,
                                 letter.Form->AtlasMinimum, letter.Form->AtlasMaximum, letter.Character.Tint,
                                 letter.Character.Index, pen.y});
      pen.x += letter.Width;
    }
    if (line.End < letters.size() && letters[line.End].Character.CodePoint == U'\n')
      carets[static_cast<std::size_t>(letters[line.End].Character.Index)] = pen;
    top -= height;
  }
  layout.Carets.assign(points.size() + 1, pen);
  for (std::size_t i = points.size(); i-- > 0;)  // tags and what was cut stand where the next letter does
    layout.Carets[i] = carets[i].value_or(layout.Carets[i + 1]);
  return layout;
}

Vector2 MeasureText(std::string_view text, const TextFormat& format, float maximumWidth) {
  return LayOutText(text, format, {maximumWidth, 0}).Size;
}

}  // namespace plom
