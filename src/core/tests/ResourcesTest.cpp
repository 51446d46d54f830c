// What lies in resources/: configurations and the texts of every room.
#include <regex>
#include <set>

#include "AppSettings.h"
#include "ApplicationOptionsManager.h"
#include "Files.h"
#include "PlomTest.h"

namespace plom {
namespace {

const std::filesystem::path RESOURCES = ResourceFolder();

TEST(Configuration, EveryVariantIsComplete) {
  for (const auto& [environment, name] : EnumEntries<Environment>()) {
    const AppSettings settings = AppSettings::CreateInstance(environment);
    for (const std::string* text :
         {&settings.BackendServerUrl, &settings.IdentityServerUrl, &settings.RemoteLogServerUrl,
          &settings.LogentriesToken, &settings.ElevationServerUrl, &settings.PlacesServerUrl,
          &settings.GeolocationServerUrl, &settings.CoverageTilesServerUrl, &settings.NetworkTimeHost,
          &settings.DeviceSignInToken, &settings.HelpUrl})
      EXPECT_FALSE(text->empty() || text->ends_with('/')) << name;
    EXPECT_GT(settings.AudioRecordingMaxLength, 0) << name;
  }
}

TEST(Configuration, WhatLiesOnTheBackendsServerMovesWithIt) {
  AppSettings settings;
  settings.BackendServerUrl = "http://127.0.0.1:80";
  settings.IdentityServerUrl = "http://127.0.0.1:80/identity";
  settings.ElevationServerUrl = "http://127.0.0.1:8080";
  settings.ReplaceBackendServer("https://other.example/");
  EXPECT_EQ(settings.BackendServerUrl, "https://other.example");
  EXPECT_EQ(settings.IdentityServerUrl, "https://other.example/identity");
  EXPECT_EQ(settings.ElevationServerUrl, "http://127.0.0.1:8080");
  EXPECT_THROW(settings.ReplaceBackendServer("other.example"), std::invalid_argument);
}

using Terms = std::map<std::string, std::string>;

Terms ReadTerms(const std::filesystem::path& file) {
  Terms terms;
  for (const auto& [category, texts] : FromJson<JsonMap<JsonMap<std::string>>>(ReadFile(file)))
    for (const auto& [key, text] : texts) terms[category + "/" + key] = text;
  return terms;
}

std::vector<std::string> Placeholders(const std::string& text) {
  static const std::regex PLACEHOLDER("\\{[0-9]+");
  std::vector<std::string> found{std::sregex_token_iterator(text.begin(), text.end(), PLACEHOLDER), {}};
  std::sort(found.begin(), found.end());
  return found;
}

// For each room's English file there is one in every language, with the same terms and placeholders.
TEST(Localisation, NoRoomLacksATermInAnyLanguage) {
  int rooms = 0;
  for (const auto& file : std::filesystem::directory_iterator(RESOURCES / "Localisation")) {
    if (file.path().stem().extension() != ".en") continue;
    ++rooms;
    const std::string room = file.path().stem().stem().string();
    const Terms english = ReadTerms(file.path());
    for (const auto& [language, name] : EnumEntries<Language>()) {
      const auto translated = RESOURCES / "Localisation" / Format("{0}.{1}.json", room, LanguageCode(language));
      ASSERT_TRUE(std::filesystem::exists(translated)) << translated;
      const Terms texts = ReadTerms(translated);
      EXPECT_EQ(texts.size(), english.size()) << translated << " has terms that English lacks, or the other way round";
      for (const auto& [term, text] : english) {
        const auto found = texts.find(term);
        if (found == texts.end() || found->second.empty())
          ADD_FAILURE() << translated << " lacks " << term;
        else
          EXPECT_EQ(Placeholders(found->second), Placeholders(text)) << translated << " " << term;
      }
    }
  }
  EXPECT_GT(rooms, 0);
}

// Who is told to press a button looks for it by its name.
TEST(Localisation, WhatANoticeQuotesCanBeReadOnAScreen) {
  static const std::regex QUOTED("(?:“|”|„|« ?|「)(.+?)(?:“|”| ?»|」)");
  for (const auto& [language, name] : EnumEntries<Language>()) {
    const std::string ending = Format(".{0}.json", LanguageCode(language));
    std::set<std::string> names;
    for (const auto& file : std::filesystem::directory_iterator(RESOURCES / "Localisation"))
      if (file.path().string().ends_with(ending))
        for (const auto& [term, text] : ReadTerms(file.path())) names.insert(Replace(text, "\n", ""));
    int quotes = 0;
    for (const auto& [term, text] : ReadTerms(RESOURCES / "Localisation" / ("core" + ending)))
      for (std::sregex_iterator quote(text.begin(), text.end(), QUOTED), end; quote != end; ++quote, ++quotes)
        EXPECT_TRUE(names.contains((*quote)[1])) << name << " " << term << ": " << (*quote)[1];
    EXPECT_GT(quotes, 0) << name;
  }
}

// A mistyped term would show itself to the user in place of its text.
TEST(Localisation, EveryTermInTheCodeHasItsText) {
  Terms english;
  std::set<std::string> starts{"Localise(\""};
  for (const auto& file : std::filesystem::directory_iterator(RESOURCES / "Localisation")) {
    if (file.path().stem().extension() != ".en") continue;
    for (const auto& [term, text] : ReadTerms(file.path())) {
      EXPECT_TRUE(english.emplace(term, text).second) << "two rooms have texts for " << term;
      starts.insert('"' + term.substr(0, term.find('/') + 1));
    }
  }
  std::set<std::string> used;
  for (const auto& file : std::filesystem::recursive_directory_iterator(RESOURCES.parent_path() / "src")) {
    if (file.path().extension() != ".cpp" || file.path().parent_path().filename() == "tests") continue;
    const std::string code = ReadFile(file.path());
    for (const std::string& start : starts)
      for (auto at = code.find(start); at != std::string::npos; at = code.find(start, at + 1)) {
        const auto begin = code.find('"', at) + 1;
        const std::string term = code.substr(begin, code.find('"', begin) - begin);
        if (!term.ends_with('/') && !term.ends_with('_')) used.insert(term);  // else its end is put there at run time
      }
  }
  EXPECT_FALSE(used.empty());
  for (const std::string& term : used) EXPECT_TRUE(english.contains(term)) << term;
}

}  // namespace
}  // namespace plom
