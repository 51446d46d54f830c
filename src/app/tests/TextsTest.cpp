/*
 * Compares the localisation files of the supported languages with the English ones. Each file is
 * reduced to a set of terms, and a room's set must be the same in every language.
 */
#include <gtest/gtest.h>

#include <set>

#include "Files.h"
#include "Graphics.h"
#include "Json.h"
#include "Localisation.h"

namespace plom {
namespace {

using Texts = JsonMap<JsonMap<std::string>>;

// The terms of a room with what is filled into their texts.
std::set<std::string> TermsOf(const std::string& room, std::string_view language) {
  std::set<std::string> terms;
  const std::string file = room + "." + std::string(language) + ".json";
  for (const auto& [category, texts] : FromJson<Texts>(ReadFile(ResourceFolder() / "Localisation" / file)))
    for (const auto& [key, text] : texts) {
      EXPECT_FALSE(text.empty()) << file << ": " << key;
      // A text with a placeholder gets a suffix, as in "menu/title {0}", so a translation that
      // lacks the placeholder makes the two sets differ.
      terms.insert(category + "/" + key + (text.find("{0}") != text.npos ? " {0}" : ""));
    }
  return terms;
}

TEST(Texts, AreCompleteInEveryLanguage) {
  LoadLocalisation(ResourceFolder() / "Localisation");
  ASSERT_EQ(Languages().size(), 9u);
  int rooms = 0;
  for (const auto& file : std::filesystem::directory_iterator(ResourceFolder() / "Localisation")) {
    // The stem of "menu.en.json" is "menu.en", whose extension is ".en", so each room is visited
    // once.
    if (file.path().stem().extension() != ".en") continue;
    ++rooms;
    const std::string room = file.path().stem().stem().string();
    for (const std::string& language : Languages())
      EXPECT_EQ(TermsOf(room, language), TermsOf(room, "en")) << room << " in " << language;
  }
  EXPECT_GT(rooms, 0);
}

}  // namespace
}  // namespace plom
