/*
 * Checks conversions between texts and values: patterns for numbers and times, parsing,
 * localisation, encodings and file contents. Most tests walk through a table of inputs and
 * expected results, so a new case is usually a new row. The tests for language and system locale
 * change settings of the whole process and set them back at their end, so that later tests do not
 * depend on the order in which they run.
 */
#include "Text.h"

#include <gtest/gtest.h>

#include <clocale>
#include <cstdlib>

#include "Culture.h"
#include "Json.h"
#include "Localisation.h"
#include "TemporaryFolder.h"

namespace plom {
namespace {

TEST(Text, FormatsNumbersAndTimesByPattern) {
  const UtcTime time = *ParseIsoTime("2024-05-01T10:20:30.123456Z");
  // Rounding follows the decimal digits, not the binary value: 2.675 is stored slightly below
  // itself, yet gives 2.68, and 9.95 gives 10.0. A result that rounds to zero loses its minus
  // sign. Patterns with semicolons have parts for positive, negative and zero values, and blanks
  // in them are kept: -0.4 rounds to zero under "+0; -0; 0" and so takes the third part, " 0".
  const std::vector<std::pair<std::string, std::string>> cases{
      {Format("{0:F5},{1:0.##}", 1.23456789, 12.5), "1.23457,12.5"},
      {Format("{0:0.##} {0:0.00} {0:F0} {0}", 2.675), "2.68 2.68 3 2.675"},
      {Format("{0:0.#######} {1:0.###}", 45.1234567891, 0.0126), "45.1234568 0.013"},
      {Format("{0:F1} {1:F1}", 9.95, -0.04), "10.0 0.0"},
      {Format("{0:000} {1:D3} {2:x2} {3:X} {3:D}", 7, -7, 11, ~0ull),
       "007 -007 0b FFFFFFFFFFFFFFFF 18446744073709551615"},
      {Format("{0:+0; -0; 0} {1:+0.0; -0.0; 0}M {2:+0; -0; 0} {2:0.0 m}", 5, -0.25, -0.4), "+5  -0.3M  0 -0.4 m"},
      {Format("{0} {0:F1} {0:0.#}", -0.0), "0 0.0 0"},
      {Format("{0} {1} {2}", 0.1f, 1e-7, true), "0.1 1e-07 True"},
      {Format("{{{0}}}", "x"), "{x}"},
      {Format("{0:yyyy-MM-ddTHH:mm:ss.fffZ} {0:dd-MM-yyyy}", time), "2024-05-01T10:20:30.123Z 01-05-2024"},
      {Format("[{0}]", std::optional<double>()), "[]"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(text, expected);
  // The three errors are an index without an argument, a name in place of an index, and an integer
  // pattern for a fraction.
  EXPECT_THROW(Format("{1}", 1), std::invalid_argument);
  EXPECT_THROW(Format("{x}", 1), std::invalid_argument);
  EXPECT_THROW(Format("{0:D2}", 1.5), std::invalid_argument);
}

TEST(Text, ParsesDecimalNumbers) {
  // 1e-310 is below the normal range of double but still representable; 1e-400 in the next list
  // would become 0 and is rejected.
  for (const auto& [text, number] : {std::pair(" 12.5 ", 12.5), {"+.5", 0.5}, {"-1e3", -1000}, {"1e-310", 1e-310}})
    EXPECT_EQ(ParseDouble(text), number) << text;
  for (const char* invalidNumber : {"", " ", "12,5", "1 2", "+ 5", "++5", "0x10", "5m", "1e400", "-1e400", "1e-400"})
    EXPECT_FALSE(ParseDouble(invalidNumber)) << invalidNumber;
}

// Also checks texts that exist only in English, and the error for an invalid file.
TEST(Text, LanguageAffectsOnlyTextsForUser) {
  const TemporaryFolder folder;
  folder.Write("menu.en.json", R"({"Menu": {"depth": "Depth", "only_english": "Pit"}})");
  folder.Write("menu.ru.json", R"({"Menu": {"depth": "Глубина"}})");
  LoadLocalisation(folder.Path);
  int languageChangeCount = 0;
  const auto subscription = LanguageChanged().Subscribe([&] { ++languageChangeCount; });
  SetLanguage("ru");
  // A rejected language must neither raise the event, so the count stays 1, nor replace Russian,
  // which the following checks still use.
  EXPECT_THROW(SetLanguage("xx"), std::invalid_argument);
  EXPECT_EQ(languageChangeCount, 1);
  // The lookup falls back from the current language to English, and then to the key itself.
  EXPECT_EQ(Localise("Menu/depth") + " " + Localise("Menu/only_english") + " " + Localise("Menu/none"),
            "Глубина Pit Menu/none");
  EXPECT_EQ(FormatNumberForUser(12.5, 1, 2) + " " + FormatNumberForUser(-0.04, 1, 1) + " " + ToUpperForUser("труба"),
            "12,5 0,0 ТРУБА");
  EXPECT_EQ(FormatNumberForUser(2.25f, "+0.0#; -0.0; 0") + " " + FormatNumberForUser(0, "+0.0; -0.0; 0"), "+2,25  0");
  EXPECT_LT(CompareForUser("ёж", "жук"), 0);  // although ё has the higher code point
  EXPECT_TRUE(ContainsForUser("Водопровод", "ПРОВОД"));
  EXPECT_TRUE(ContainsForUser("Водопровод", ""));
  EXPECT_TRUE(ContainsForUser("Mu\u0308nchen", "mün "));  // ü as one character, blank at the end
  // Blanks between words count: without the blank, "NordWest" would contain "dw".
  EXPECT_FALSE(ContainsForUser("Nord West", "dw"));
  // The language is still Russian here, yet texts for machines keep the decimal point.
  EXPECT_EQ(Format("{0}", 12.5) + " " + ToJson(12.5), "12.5 12.5");
  folder.Write("patterns.en.json", R"({"Patterns": {"question": "{0}?"}})");
  folder.Write("patterns.es.json", R"({"Patterns": {"question": "¿{0}?"}})");
  LoadLocalisation(folder.Path);
  for (const auto& [language, expectedQuestion] : {std::pair("en", "Pit?"), {"es", "¿Pit?"}}) {
    SetLanguage(language);
    EXPECT_EQ(FormatQuestion("Pit"), expectedQuestion);
  }
  // The language is shared by the whole process, so it is set back for the tests that follow.
  SetLanguage("en");

  folder.Write("menu.ru.json", "{");
  try {
    LoadLocalisation(folder.Path);
    ADD_FAILURE() << "An invalid file was accepted.";
  } catch (const std::runtime_error& error) {
    EXPECT_NE(std::string(error.what()).find("menu.ru.json: The text is not JSON"), std::string::npos) << error.what();
  }
}

TEST(Text, NumbersIgnoreSystemLocale) {
  const TemporaryFolder folder;
  // Builds the German locale in the temporary folder, so the test does not need it installed on
  // the system.
  const std::string createLocaleCommand =
      "localedef -c -i de_DE -f ISO-8859-1 " + (folder / "de_DE").string() + " 2>/dev/null";
  ASSERT_EQ(std::system(createLocaleCommand.c_str()), 0) << "The package \"locales\" is missing.";
  // Must precede setlocale(), which looks for the locale in this folder.
  setenv("LOCPATH", folder.Path.c_str(), 1);
  ASSERT_TRUE(setlocale(LC_ALL, "de_DE"));
  // Proves that the decimal comma is in force; without it, the checks below would pass without
  // showing anything.
  EXPECT_EQ(std::strtod("12,5", nullptr), 12.5);
  EXPECT_EQ(Format("{0} {0:F1} {1} {1:F1}", 12.5, 12.5f), "12.5 12.5 12.5 12.5");
  EXPECT_EQ(ParseDouble("12.5"), 12.5);
  setlocale(LC_ALL, "C");
}

TEST(Text, ParsesAndFormatsTimes) {
  // 10:20:30.5 at two hours ahead of UTC is 08:20:30.5 in UTC.
  EXPECT_EQ(FormatIsoTime(*ParseIsoTime("2024-05-01T10:20:30.5+02:00")), "2024-05-01T08:20:30.5Z");
  EXPECT_EQ(FormatIsoTime(*ParseIsoTime("2024-05-01")), "2024-05-01T00:00:00Z");
  // The last text shows that a trailing blank is an error for times, although ParseDouble accepts
  // blanks around a number.
  for (const char* invalidTime : {"", "yesterday", "2024-13-01", "2024-05-01T25", "2024-05-01T10:20:30 "})
    EXPECT_FALSE(ParseIsoTime(invalidTime)) << invalidTime;
  EXPECT_EQ(ToUnixTime(FromUnixTime(-1500)), -1500);
}

TEST(Text, EncodesUrlsBase64AndUtf8) {
  EXPECT_EQ(PercentEncode("a b/ä?"), "a%20b%2F%C3%A4%3F");
  // The lone % at the end has no digits after it and stays as it is.
  EXPECT_EQ(PercentDecode("a%20b%2F%C3%A4%3F%"), "a b/ä?%");
  // "a", "ab" and "abc" cover the three cases of Base64 padding: two, one and no equals signs.
  for (const std::string bytes : {"", "a", "ab", "abc", "\xff\x00\x01x"}) EXPECT_EQ(FromBase64(ToBase64(bytes)), bytes);
  for (const char* invalidBase64 : {"a", "ab=c", "????", "===="})
    EXPECT_THROW(FromBase64(invalidBase64), std::invalid_argument) << invalidBase64;
  EXPECT_EQ(FromCodePoints(ToCodePoints("aé管😀")), "aé管😀");
  EXPECT_EQ(FromCodePoints(ToCodePoints("a\xC3")), "a\xEF\xBF\xBD");
}

TEST(Files, ReplacesAndAppendsFileContent) {
  const TemporaryFolder folder;
  const auto path = folder / "a.txt";
  ReplaceFile(path, "first");
  ReplaceFile(path, "second");
  AppendToFile(path, "!");
  EXPECT_EQ(ReadFile(path), "second!");
  std::filesystem::remove(path);
  EXPECT_THROW(ReadFile(path), std::runtime_error);
  EXPECT_THROW(ReplaceFile("/nowhere/x", ""), std::runtime_error);
  std::filesystem::create_directory(path);
  // A folder now has this name, so the replacement fails, and it must not leave a file ending in
  // .new beside it.
  EXPECT_THROW(ReplaceFile(path, "a folder stands there"), std::runtime_error);
  EXPECT_FALSE(std::filesystem::exists(path.string() + ".new"));
  EXPECT_TRUE(IsPlainFileName("shape.obj"));
  // "c:\\x" would be a single valid file name on Linux, but is rejected all the same.
  for (const char* name : {"", "..", "../x", "a/b", "c:\\x"}) EXPECT_FALSE(IsPlainFileName(name)) << name;
}

}  // namespace
}  // namespace plom
