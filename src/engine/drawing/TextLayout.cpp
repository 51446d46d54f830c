/*
 * Turns a string into positioned glyphs and cursor positions. LayOutText parses the text into
 * styled characters, measures each one, and lets LineBreaker divide them into lines, which are
 * index ranges into the vector of letters. If the text may not overflow, lines that do not fit are
 * dropped, and an ellipsis may replace letters in that vector. Only then are the lines placed from
 * top to bottom, with y pointing up. Changing the letters makes earlier indices stale, so the
 * functions that shorten the text measure their line again afterwards.
 */
#include "TextLayout.h"

#include <optional>

#include "FontAtlas.h"
#include "RichText.h"
#include "Text.h"

namespace plom {
namespace {

constexpr char32_t ELLIPSIS = 0x2026;
// Sizes of boxes are multiplied by this factor, so that a text fits into a box of its measured size despite rounding
// errors.
constexpr float ROUNDING_TOLERANCE = 1.0001f;

// A character with its font data. Width and Kerning are already multiplied by the font size, so
// they are in the caller's units.
struct MeasuredLetter {
  StyledCharacter Character;
  const Letter* FontLetter;
  float Width;
  float Kerning;  // added before this letter, unless it starts a line
};

MeasuredLetter MeasureLetter(const StyledCharacter& character, const MeasuredLetter* previousLetter) {
  FontAtlas& atlas = FontAtlas::Instance();
  const Letter& fontLetter = atlas.Get(character.CodePoint, character.Style);
  // Kerning is scaled by one font size, so it is used only between letters of the same size.
  const bool canKern = previousLetter && previousLetter->Character.Size == character.Size;
  return {character, &fontLetter, fontLetter.Advance * character.Size,
          canKern ? atlas.KerningBetween(*previousLetter->FontLetter, fontLetter) * character.Size : 0};
}

bool Contains(std::u32string_view letters, char32_t letter) { return letters.find(letter) != letters.npos; }

bool IsIdeograph(char32_t c) {
  return (c >= 0x2E80 && c <= 0x9FFF) || (c >= 0xAC00 && c <= 0xD7AF) || (c >= 0xF900 && c <= 0xFAFF) ||
         (c >= 0xFF00 && c <= 0xFFEF) || c >= 0x20000;
}

// Returns true if a line may end between these two letters.
bool CanBreakBetween(char32_t before, char32_t after) {
  constexpr std::u32string_view NEVER_STARTS_LINE =
      U"、。，．・：；！？」』）】〉》〕ー々ぁぃぅぇぉっゃゅょァィゥェォッャュョ,.:;!?)]}%";
  constexpr std::u32string_view NEVER_ENDS_LINE = U"「『（【〈《〔([{";
  // The order of these checks matters. A blank allows a break even before punctuation, while the
  // next line forbids breaks before a blank, so blanks stay at the end of a line.
  if (before == U' ') return true;
  if (after == U' ' || Contains(NEVER_STARTS_LINE, after) || Contains(NEVER_ENDS_LINE, before)) return false;
  if (before == U'-') return after < U'0' || after > U'9';  // after a hyphen, but not after the minus of "-5"
  return before == U'/' || IsIdeograph(before) || IsIdeograph(after);
}

// A line break character belongs to no line: it lies between the EndLetter of one line and the
// FirstLetter of the next.
struct Line {
  std::size_t FirstLetter, EndLetter;  // indices; EndLetter is the one after the last letter
  float Width;                         // without trailing blanks
  float LargestFontSize;
};

// Measures and divides the letters. It refers to the caller's vector instead of copying it, so
// after an ellipsis was inserted, MakeLine measures the changed letters.
class LineBreaker {
 public:
  LineBreaker(const std::vector<MeasuredLetter>& letters, const TextFormat& format)
      : _letters(letters), _format(format) {}

  // Returns the index after the last letter that fits into this width. Trailing blanks may exceed the width.
  std::size_t FindFittingEnd(float maximumWidth, const Line& line) const {
    // If nothing fits, or the width is negative because the ellipsis alone is too wide, the result
    // is the line's first letter. With widths 5, 5, 3 (a blank) and 5, a maximum of 10 gives index
    // 3: the blank adds no visible width.
    std::size_t end = line.FirstLetter;
    float width = 0, visibleWidth = 0;
    for (std::size_t i = line.FirstLetter; i < line.EndLetter; ++i) {
      width += WidthOf(i, line.FirstLetter);
      if (_letters[i].Character.CodePoint != U' ') visibleWidth = width;
      if (visibleWidth <= maximumWidth) end = i + 1;
    }
    return end;
  }

  Line MakeLine(std::size_t first, std::size_t end) const {
    // An empty line has no letters to take its height from, so it uses the size of the character
    // at its position, such as the line break, or the format's size at the end of the text.
    Line line{first, end, 0, first < end ? 0 : FontSizeAt(first)};
    float widthWithBlanks = 0;
    for (std::size_t i = first; i < end; ++i) {
      widthWithBlanks += WidthOf(i, first);
      if (_letters[i].Character.CodePoint != U' ') line.Width = widthWithBlanks;
      line.LargestFontSize = std::max(line.LargestFontSize, _letters[i].Character.Size);
    }
    return line;
  }

  // Returns at least one line, even for an empty text, and LayOutText relies on this.
  std::vector<Line> BreakLines(float maximumWidth) const {
    const bool wraps = _format.Wrap && maximumWidth > 0;
    std::vector<Line> lines;
    std::size_t lineStart = 0, lastPossibleBreak = 0;
    float width = 0;
    for (std::size_t i = 0; i < _letters.size(); ++i) {
      const char32_t codePoint = _letters[i].Character.CodePoint;
      if (codePoint == U'\n') {
        lines.push_back(MakeLine(lineStart, i));
        lineStart = lastPossibleBreak = i + 1;
        width = 0;
        continue;
      }
      if (i > lineStart && CanBreakBetween(_letters[i - 1].Character.CodePoint, codePoint)) lastPossibleBreak = i;
      width += WidthOf(i, lineStart);
      // Blanks may hang over the edge. A first letter that is too wide stays, as breaking before
      // it would only produce an empty line.
      if (!wraps || width <= maximumWidth * ROUNDING_TOLERANCE || codePoint == U' ' || i == lineStart) continue;
      // Without a possible break, the word is cut before this letter. If all widths are 1 and the
      // maximum is 3, "ab cd" exceeds it at "c" and breaks at index 3, after the blank.
      const std::size_t end = lastPossibleBreak > lineStart ? lastPossibleBreak : i;
      lines.push_back(MakeLine(lineStart, end));
      lineStart = lastPossibleBreak = end;
      width = 0;
      // Measures the letters carried over to the new line again, because its first letter no
      // longer has kerning.
      for (std::size_t j = lineStart; j <= i; ++j) width += WidthOf(j, lineStart);
    }
    lines.push_back(MakeLine(lineStart, _letters.size()));
    return lines;
  }

 private:
  float WidthOf(std::size_t letterIndex, std::size_t lineStart) const {
    return _letters[letterIndex].Width + (letterIndex > lineStart ? _letters[letterIndex].Kerning : 0);
  }
  float FontSizeAt(std::size_t letterIndex) const {
    return letterIndex < _letters.size() ? _letters[letterIndex].Character.Size : _format.Size;
  }

  const std::vector<MeasuredLetter>& _letters;
  const TextFormat& _format;
};

MeasuredLetter MakeEllipsis(const MeasuredLetter& letter) {
  StyledCharacter dots = letter.Character;
  dots.CodePoint = ELLIPSIS;
  // Keeps the style, size and tint of the given letter, and has no kerning.
  return MeasureLetter(dots, nullptr);
}

// Replaces the letters from `first` to the one before `end`, and any blanks beside these letters, by the ellipsis.
void ReplaceByEllipsis(std::vector<MeasuredLetter>& letters, std::size_t first, std::size_t end, const Line& line,
                       MeasuredLetter ellipsis) {
  const auto isBlank = [&](std::size_t letterIndex) { return letters[letterIndex].Character.CodePoint == U' '; };
  while (first > line.FirstLetter && isBlank(first - 1)) --first;
  while (end < letters.size() && isBlank(end)) ++end;
  // The ellipsis stands for the first removed letter, so the cursor position of that letter is in
  // front of the ellipsis.
  if (first < letters.size()) ellipsis.Character.TextIndex = letters[first].Character.TextIndex;
  // This kerning was meant for the removed neighbour.
  if (end < letters.size()) letters[end].Kerning = 0;
  const auto iteratorAt = [&](std::size_t letterIndex) {
    return letters.begin() + static_cast<std::ptrdiff_t>(letterIndex);
  };
  letters.insert(letters.erase(iteratorAt(first), iteratorAt(end)), ellipsis);
}

// Cuts off the text in this line so that an ellipsis fits into maximumWidth, and adds the ellipsis. 0 means no limit.
void ShortenEnd(std::vector<MeasuredLetter>& letters, Line& line, const LineBreaker& lineBreaker, float maximumWidth) {
  if (letters.empty()) return;
  // Takes its look from the first letter after the line or, if there is none, from the last
  // letter.
  const MeasuredLetter ellipsis = MakeEllipsis(letters[std::min(line.EndLetter, letters.size() - 1)]);
  const std::size_t end =
      maximumWidth > 0 ? lineBreaker.FindFittingEnd(maximumWidth - ellipsis.Width, line) : line.EndLetter;
  // Removes everything up to the end of the text, including lines that were dropped before.
  ReplaceByEllipsis(letters, end, letters.size(), line, ellipsis);
  line = lineBreaker.MakeLine(line.FirstLetter, letters.size());
}

// Shortens the text to one line by replacing its middle by an ellipsis. The end stays, because names often differ only
// there.
void ShortenMiddle(std::vector<MeasuredLetter>& letters, Line& line, const LineBreaker& lineBreaker,
                   float maximumWidth) {
  const MeasuredLetter ellipsis = MakeEllipsis(letters.front());
  // The end gets at most half of this width, the start gets what remains. If all widths are 1 and
  // the box is 6 wide, 5 are available: two letters fit at the end and three at the start, so
  // "abcdefgh" becomes "abc…gh".
  const float availableWidth = maximumWidth - ellipsis.Width;
  std::size_t tailStart = letters.size();
  float width = 0;
  for (std::size_t i = tailStart; i-- > 0 && (width += letters[i].Width) <= availableWidth / 2;)
    if (letters[i].Width > 0) tailStart = i;  // never separates an accent from its letter
  // Covers the whole text, since the given line may be only the first of several wrapped ones, and
  // the end must come from the last.
  const Line lineOfAllLetters{0, letters.size(), 0, 0};
  const std::size_t end = lineBreaker.FindFittingEnd(
      availableWidth - lineBreaker.MakeLine(tailStart, letters.size()).Width, lineOfAllLetters);
  ReplaceByEllipsis(letters, std::min(end, tailStart), tailStart, lineOfAllLetters, ellipsis);
  line = lineBreaker.MakeLine(0, letters.size());
}

}  // namespace

Vector2 AlignedPoint(TextAlignment alignment, const Vector2& size) {
  // Relies on the order of the enum, which has three rows of three from top left to bottom right.
  // BottomRight is 8: column 2 gives x = 1, row 2 gives y = 0, so the result is (width, 0).
  const int index = static_cast<int>(alignment);
  return size * Vector2(static_cast<float>(index % 3) / 2, 1 - static_cast<float>(index / 3) / 2);
}

TextLayout LayOutText(std::string_view text, const TextFormat& format, const Vector2& box) {
  const FontAtlas& atlas = FontAtlas::Instance();
  const std::u32string codePoints = ToCodePoints(text);
  std::vector<MeasuredLetter> letters;
  // The pointer to the previous letter is used only during the call, before push_back may move the
  // letters.
  for (const StyledCharacter& character : ParseRichText(codePoints, format))
    letters.push_back(MeasureLetter(character, letters.empty() ? nullptr : &letters.back()));
  const LineBreaker lineBreaker(letters, format);
  std::vector<Line> lines = lineBreaker.BreakLines(box.x);
  const auto lineHeightOf = [&](const Line& line) { return line.LargestFontSize * atlas.LineHeight(); };

  if (format.Overflow != TextFormat::TextOverflow::Overflow) {
    float fittingHeight = lineHeightOf(lines.front());
    // The first line is kept even if it is taller than the box.
    std::size_t fittingLineCount = 1;
    while (fittingLineCount < lines.size() &&
           (box.y <= 0 || fittingHeight + lineHeightOf(lines[fittingLineCount]) <= box.y * ROUNDING_TOLERANCE))
      fittingHeight += lineHeightOf(lines[fittingLineCount++]);
    const bool isTooLong = fittingLineCount < lines.size() ||
                           (box.x > 0 && lines[fittingLineCount - 1].Width > box.x * ROUNDING_TOLERANCE);
    lines.resize(fittingLineCount);
    if (isTooLong && format.Overflow == TextFormat::TextOverflow::Ellipsis) {
      // Numbers are shortened at the end, as their first digits matter most.
      const bool isNumber = codePoints.find_first_not_of(U"-+0123456789.,° ") == codePoints.npos;
      const bool shortensMiddle =
          fittingLineCount == 1 && box.x > 0 && !isNumber && codePoints.find(U'\n') == codePoints.npos;
      (shortensMiddle ? ShortenMiddle : ShortenEnd)(letters, lines.back(), lineBreaker, box.x);
    }
  }

  TextLayout layout;
  layout.LineCount = static_cast<int>(lines.size());
  for (const Line& line : lines)
    layout.Size = {std::max(layout.Size.x, line.Width), layout.Size.y + lineHeightOf(line)};
  // Where the box has no limit, the text's own size takes its place, so that shorter lines are
  // still aligned to the widest one.
  const Vector2 boxSize(box.x > 0 ? box.x : layout.Size.x, box.y > 0 ? box.y : layout.Size.y);
  // For a box of height 100 and a text of height 40, this is 100 at the top, 70 in the centre and
  // 40 at the bottom.
  float lineTop = layout.Size.y + AlignedPoint(format.Alignment, boxSize - layout.Size).y;

  std::vector<std::optional<Vector2>> letterCarets(codePoints.size());
  Vector2 penPosition(0);
  for (const Line& line : lines) {
    const float lineHeight = lineHeightOf(line);
    penPosition = {AlignedPoint(format.Alignment, boxSize - line.Width).x,
                   lineTop - line.LargestFontSize * atlas.Ascender()};
    for (std::size_t i = line.FirstLetter; i < line.EndLetter; ++i) {
      const MeasuredLetter& letter = letters[i];
      const float fontSize = letter.Character.Size;
      if (i > line.FirstLetter) penPosition.x += letter.Kerning;
      // TextIndex counts the code points of the original text, so these positions also fit a text
      // with tags.
      letterCarets[static_cast<std::size_t>(letter.Character.TextIndex)] = penPosition;
      if (letter.FontLetter->HasImage())
        layout.Glyphs.push_back({penPosition + letter.FontLetter->ImageMinimum * fontSize,
                                 penPosition + letter.FontLetter->ImageMaximum * fontSize,
                                 letter.FontLetter->AtlasMinimum, letter.FontLetter->AtlasMaximum,
                                 letter.Character.Tint, letter.Character.TextIndex, penPosition.y});
      penPosition.x += letter.Width;
    }
    // The line break was not visited by the loop above. Its cursor position is the end of the line
    // that it closes.
    if (line.EndLetter < letters.size() && letters[line.EndLetter].Character.CodePoint == U'\n')
      letterCarets[static_cast<std::size_t>(letters[line.EndLetter].Character.TextIndex)] = penPosition;
    lineTop -= lineHeight;
  }
  // The extra entry is the position after the last letter. With rich text, "<b>A</b>" has a letter
  // only at index 3: indices 0 to 2 copy its position, and 4 to 7 get the end position.
  layout.Carets.assign(codePoints.size() + 1, penPosition);
  for (std::size_t i = codePoints.size(); i-- > 0;)  // removed code points, such as tags, get the next letter's caret
    layout.Carets[i] = letterCarets[i].value_or(layout.Carets[i + 1]);
  return layout;
}

Vector2 MeasureText(std::string_view text, const TextFormat& format, float maximumWidth) {
  // The height of 0 keeps all lines, but the format's wrapping and ellipsis still apply to the
  // width.
  return LayOutText(text, format, {maximumWidth, 0}).Size;
}

}  // namespace plom
