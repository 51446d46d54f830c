/*
 * Checks the layout of texts and the letters in the font atlas. The layout tests lay out a short
 * text and inspect the result: line count, size, glyph rectangles, tints or carets. Most expected
 * widths are not fixed numbers but are measured with MeasureText or compared with each other, so
 * they follow the font. Glyph and caret positions have y pointing up. The tests share
 * FontAtlas::Instance(), except for the last one, which fills an atlas of its own and changes the
 * language for a while.
 */
#include <gtest/gtest.h>

#include <ctime>
#include <set>

#include "EngineLog.h"
#include "FontAtlas.h"
#include "Graphics.h"
#include "Localisation.h"
#include "Text.h"
#include "TextLayout.h"

namespace plom {
namespace {

using Overflow = TextFormat::TextOverflow;

TEST(TextLayout, WrapsLinesAtAllowedPositions) {
  const struct {
    const char* Text;
    // The box is one pixel wider than this text. The real first line can be shorter: "水道。管"
    // becomes "水", "道。" and "管", because the full stop takes the letter before it to the next
    // line.
    const char* FirstLine;
    int LineCount;
  } cases[] = {
      {"one two three", "one two", 2},
      {"unbreakable", "unbreak", 2},  // not even one word fits
      {"水道。管", "水道", 3},        // a full stop never begins a line
      {"a\n\nb", "a", 3},
      {"depth -5 m", "depth ", 2},
  };
  for (const auto& [text, firstLine, lineCount] : cases) {
    const float width = MeasureText(firstLine, {.Size = 10}).x;
    // The box has no height, but up to three lines are expected. So the height does not limit the
    // lines unless another Overflow is chosen.
    EXPECT_EQ(LayOutText(text, {.Size = 10}, {width + 1, 0}).LineCount, lineCount) << text;
  }
  EXPECT_EQ(LayOutText("one two three", {.Size = 10, .Wrap = false}, {20, 0}).LineCount, 1);
  // A text must fit into a box of its measured width, even after rounding errors.
  const float width = MeasureText("Depth of cover", {.Size = 18}).x;
  // std::nextafter returns the next smaller float, so this box is too narrow by the smallest
  // possible step.
  EXPECT_EQ(LayOutText("Depth of cover", {.Size = 18}, {std::nextafter(width, 0.0f), 0}).LineCount, 1);
}

TEST(TextLayout, AlignsTextInTheBox) {
  // The values of TextAlignment count row by row from the top left. For example, 5 has column 5 %
  // 3 = 2 and row 5 / 3 = 1, which is the right side at middle height. A new order of the enum
  // would break this.
  for (int i = 0; i < 9; ++i) {
    const Vector2 box(100, 60);
    const TextLayout layout = LayOutText("x", {.Size = 10, .Alignment = static_cast<TextAlignment>(i)}, box);
    const Vector2 glyphCentre = (layout.Glyphs[0].Minimum + layout.Glyphs[0].Maximum) / 2.0f;
    EXPECT_EQ(static_cast<int>(glyphCentre.x / box.x * 3), i % 3);
    // Subtracted from 2 because y points up: a glyph centre at y = 50 of 60 is in the upper third,
    // 2 - 2 = row 0.
    EXPECT_EQ(2 - static_cast<int>(glyphCentre.y / box.y * 3), i / 3);
  }
}

TEST(TextLayout, ShortensTextThatDoesNotFit) {
  const char* text = "a long text that ends early";
  const TextLayout shortenedLayout =
      LayOutText(text, {.Size = 10, .Wrap = false, .Overflow = Overflow::Ellipsis}, {50, 0});
  EXPECT_LE(shortenedLayout.Size.x, 50);
  // The lower limit ensures that the shortened text uses most of the box, and is not just an
  // ellipsis.
  EXPECT_GT(shortenedLayout.Size.x, 35);
  const std::clock_t startTime = std::clock();
  // With so many letters, measuring the whole text again for each removed letter would take far
  // too long.
  const std::string longText(100'000, 'x');
  const TextLayout shortenedLongText = LayOutText(longText, {.Wrap = false, .Overflow = Overflow::Ellipsis}, {50, 0});
  EXPECT_LE(shortenedLongText.Size.x, 50);
  EXPECT_LT(std::clock() - startTime, 2 * CLOCKS_PER_SEC);  // processor time, as the machine may be busy
  // Here the text may wrap. The height of 25 has room for two lines of size 10, and only what does
  // not fit into these is shortened.
  const TextLayout twoLineLayout = LayOutText(text, {.Size = 10, .Overflow = Overflow::Ellipsis}, {50, 25});
  EXPECT_EQ(twoLineLayout.LineCount, 2);
  EXPECT_LE(twoLineLayout.Size.x, 50);
  EXPECT_EQ(LayOutText(text, {.Size = 10, .Overflow = Overflow::Truncate}, {50, 25}).LineCount, 2);
  const TextFormat ellipsisFormat{.Size = 10, .Overflow = Overflow::Ellipsis};
  // Even a box smaller than one letter gets one line, while an empty text gets no glyph at all,
  // not even an ellipsis.
  EXPECT_EQ(LayOutText("wide", ellipsisFormat, {1, 1}).LineCount, 1);
  EXPECT_EQ(LayOutText("", ellipsisFormat, {1, 1}).Glyphs.size(), 0u);
}

TEST(TextLayout, ShortensLongNamesInTheMiddle) {
  std::string accentedName = "Absperrschieber ";  // each accent is a code point of its own
  // These bytes are U+0301, the combining accent, in UTF-8. So each accented "e" has two code
  // points, and a cut could separate them.
  for (int i = 0; i < 20; ++i) accentedName += "e\xCC\x81";
  for (const std::string& name : {std::string("Absperrschieber mit Einbauform 081"), accentedName})
    for (const bool wraps : {false, true})
      for (float width = 30; width < 150; width += 0.7f) {
        const TextLayout shortenedLayout =
            LayOutText(name, {.Size = 10, .Wrap = wraps, .Overflow = Overflow::Ellipsis}, {width, 12});
        ASSERT_LE(shortenedLayout.Size.x, width * 1.001f);
        // At most 16 pixels may stay unused. The small steps of the width move the cut through
        // many positions in the name.
        ASSERT_GT(shortenedLayout.Size.x, width - 16);
        std::set<int> visibleIndices;
        for (const Glyph& glyph : shortenedLayout.Glyphs) visibleIndices.insert(glyph.CharacterIndex);
        // CharacterIndex counts code points, not bytes, so the size of the std::string would be
        // wrong for the accented name.
        const int lastIndex = static_cast<int>(ToCodePoints(name).size()) - 1;
        ASSERT_TRUE(visibleIndices.contains(0) && visibleIndices.contains(lastIndex)) << width;
        // An accent may only be visible together with the letter before it. Otherwise, it would be
        // drawn over the ellipsis or a wrong letter.
        for (const int letterIndex : visibleIndices)
          ASSERT_TRUE(ToCodePoints(name)[letterIndex] != U'\u0301' || visibleIndices.contains(letterIndex - 1))
              << width;
      }
  const TextFormat singleLineFormat{.Size = 10, .Wrap = false, .Overflow = Overflow::Ellipsis};
  // The text has 13 characters. If its middle were left out, the last glyph would be the degree
  // sign with index 12, although there are fewer than 13 glyphs.
  const TextLayout numberLayout = LayOutText("-122.4194000°", singleLineFormat, {50, 12});
  // If a number is too long, only its last digits are left out.
  EXPECT_EQ(numberLayout.Glyphs.back().CharacterIndex, static_cast<int>(numberLayout.Glyphs.size()) - 1);
}

TEST(TextLayout, ParsesTagsAndKeepsOtherBrackets) {
  const TextLayout layout =
      LayOutText("<b>x</b><color=#ff0000>y</color><size=40>z</size> 2<3>", {.Size = 10, .RichText = true}, {});
  // The glyphs are x, y, z, 2, <, 3 and >. The space has no glyph, and "<3>" stays visible because
  // it is not a known tag.
  ASSERT_EQ(layout.Glyphs.size(), 7u);
  EXPECT_EQ(layout.Glyphs[1].Tint, (Colour{1, 0, 0, 1}));
  EXPECT_EQ(layout.Glyphs[3].Tint, WHITE);
  const auto glyphHeight = [&](int i) { return layout.Glyphs[i].Maximum.y - layout.Glyphs[i].Minimum.y; };
  // Size 40 is four times the size 10 of the first letter. The tolerance is wide because "x" and
  // "z" are different letters, and "x" is bold.
  EXPECT_NEAR(glyphHeight(2), glyphHeight(0) * 4, glyphHeight(0));
  EXPECT_EQ(LayOutText("<b>x", {}, {}).Glyphs.size(), 4u);  // without RichText, tags are shown as text
}

TEST(TextLayout, FindsGlyphsForEmojis) {
  // A code point for private use, which stands for any letter that the fonts lack. It still gets
  // an image, and an emoji with the same GlyphIndex would be missing from the fonts.
  constexpr char32_t UNKNOWN_CODE_POINT = 0xF8000;
  const auto findLetter = [](char32_t point) { return FontAtlas::Instance().Get(point, FontStyle::Regular); };
  EXPECT_TRUE(findLetter(UNKNOWN_CODE_POINT).HasImage());
  for (const char32_t emoji : {U'👍', U'🚧', U'⚠', U'❤'}) {
    EXPECT_TRUE(findLetter(emoji).HasImage());
    EXPECT_NE(findLetter(emoji).GlyphIndex, findLetter(UNKNOWN_CODE_POINT).GlyphIndex);
  }
  // The skin tone and the variation selector U+FE0F are code points of their own, but must not add
  // glyphs.
  EXPECT_EQ(LayOutText("👍🏽 ❤\xEF\xB8\x8F", {}, {}).Glyphs.size(), 2u);  // two emojis with modifiers
}

TEST(TextLayout, ComputesCaretPositions) {
  const TextLayout layout = LayOutText("ab\ncd", {.Size = 10}, {});
  // One caret before each of the five characters, including the line break, and one after the
  // last.
  ASSERT_EQ(layout.Carets.size(), 6u);
  EXPECT_GT(layout.Carets[2].x, layout.Carets[1].x);  // after "b", at the end of the first line
  EXPECT_EQ(layout.Carets[3].x, layout.Carets[0].x);  // before "c", at the start of the second line
  EXPECT_LT(layout.Carets[3].y, layout.Carets[0].y);
  EXPECT_GT(layout.Carets[5].x, layout.Carets[4].x);
}

TEST(TextLayout, AppliesKerning) {
  const auto widthOf = [](const char* text) { return MeasureText(text, {.Size = 100}).x; };
  for (const char* letterPair : {"AV", "To", "ГА"}) {
    const std::string text(letterPair);
    // Both letters of a pair have the same number of bytes: one each in "AV", two each in "ГА". So
    // half of the size is always a letter boundary.
    const std::size_t firstLetterBytes = text.size() / 2;
    EXPECT_LT(widthOf(letterPair),
              widthOf(text.substr(0, firstLetterBytes).c_str()) + widthOf(text.substr(firstLetterBytes).c_str()) - 1)
        << letterPair;
  }
  // A pair without kerning, to show that widths otherwise simply add up.
  EXPECT_NEAR(widthOf("HH"), 2 * widthOf("H"), 0.01);
}

TEST(FontAtlas, AtlasLettersDoNotOverlap) {
  FontAtlas& atlas = FontAtlas::Instance();
  std::vector<Letter> letters;
  for (char32_t c = U'一'; c < U'一' + 300; ++c) letters.push_back(atlas.Get(c, FontStyle::Regular));
  for (std::size_t i = 0; i < letters.size(); ++i) {
    ASSERT_TRUE(letters[i].HasImage());
    ASSERT_LE(letters[i].AtlasMaximum.y, atlas.Height());
    for (std::size_t j = 0; j < i; ++j) {
      // Two rectangles are apart if a vertical or horizontal line separates them. Shared edges are
      // allowed.
      const bool isApart = letters[i].AtlasMinimum.x >= letters[j].AtlasMaximum.x ||
                           letters[j].AtlasMinimum.x >= letters[i].AtlasMaximum.x ||
                           letters[i].AtlasMinimum.y >= letters[j].AtlasMaximum.y ||
                           letters[j].AtlasMinimum.y >= letters[i].AtlasMaximum.y;
      ASSERT_TRUE(isApart) << i << " and " << j;
    }
  }
}

// Records may contain thousands of different letters. The application's own texts must stay readable.
TEST(FontAtlas, FullAtlasStillAcceptsInterfaceLetters) {
  LoadLocalisation(ResourceFolder() / "Localisation");
  // Not the shared instance, because a full atlas would leave no room for the letters of other
  // tests.
  FontAtlas atlas;
  const auto isDrawn = [&](char32_t letter) { return atlas.Get(letter, FontStyle::Regular).HasImage(); };
  const Letter firstLetter = atlas.Get(U'一', FontStyle::Regular);
  char32_t firstBlankLetter = U'一';
  SetConsoleLogEnabled(false);
  while (isDrawn(firstBlankLetter)) ++firstBlankLetter;
  SetConsoleLogEnabled(true);
  EXPECT_GT(firstBlankLetter - U'一', 2500u);
  // The array also contains the terminating zero, which is skipped. The other letters must be
  // drawn although the atlas has just refused a letter.
  for (const char32_t letter : U"-2.6m") EXPECT_TRUE(letter == 0 || isDrawn(letter));

  // This letter must be blank first, to show that the change of the language makes it available,
  // even after an earlier request has failed.
  EXPECT_FALSE(isDrawn(U'開'));
  SetLanguage("ja");
  EXPECT_TRUE(isDrawn(U'開'));
  EXPECT_FALSE(isDrawn(firstBlankLetter));
  // Letters already in the atlas must keep their places, or texts laid out before the change would
  // show wrong images.
  EXPECT_EQ(atlas.Get(U'一', FontStyle::Regular).AtlasMinimum, firstLetter.AtlasMinimum);
  // The language is shared by the whole process, so later tests need the old one back.
  SetLanguage("en");
}

}  // namespace
}  // namespace plom
