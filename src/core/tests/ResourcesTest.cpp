// Tests of the files in resources/: configurations and texts.
#include <regex>
#include <set>

#include "AppSettings.h"
#include "ApplicationOptionsManager.h"
#include "Files.h"
#include "PlomTest.h"

namespace plom {
namespace {

const std::filesystem::path RESOURCES = ResourceFolder();

TEST(Configuration, EveryEnvironmentHasAllSettings) {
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

TEST(Configuration, ReplaceBackendServerAlsoMovesIdentityServer) {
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
  std::vector<std::string> placeholders{std::sregex_token_iterator(text.begin(), text.end(), PLACEHOLDER), {}};
  std::sort(placeholders.begin(), placeholders.end());
  return placeholders;
}

// For each English file, there must be one in every other language, with the same terms and placeholders.
TEST(Localisation, EveryLanguageHasAllTerms) {
  int fileCount = 0;
  for (const auto& file : std::filesystem::directory_iterator(RESOURCES / "Localisation")) {
    if (file.path().stem().extension() != ".en") continue;
    ++fileCount;
    const std::string fileName = file.path().stem().stem().string();
    const Terms english = ReadTerms(file.path());
    for (const auto& [language, name] : EnumEntries<Language>()) {
      const auto translatedFile = RESOURCES / "Localisation" / Format("{0}.{1}.json", fileName, LanguageCode(language));
      ASSERT_TRUE(std::filesystem::exists(translatedFile)) << translatedFile;
      const Terms translation = ReadTerms(translatedFile);
      EXPECT_EQ(translation.size(), english.size())
          << translatedFile << " has terms that English lacks, or the other way round";
      for (const auto& [term, text] : english) {
        const auto found = translation.find(term);
        if (found == translation.end() || found->second.empty())
          ADD_FAILURE() << translatedFile << " lacks " << term;
        else
          EXPECT_EQ(Placeholders(found->second), Placeholders(text)) << translatedFile << " " << term;
      }
    }
  }
  EXPECT_GT(fileCount, 0);
}

// If a message quotes the name of a button, there must be a text with exactly this name.
TEST(Localisation, QuotedButtonNamesExist) {
  static const std::regex QUOTED_NAME("(?:“|”|„|«(?:\u00A0)?|「)(.+?)(?:“|”|(?:\u00A0)?»|」)");
  for (const auto& [language, name] : EnumEntries<Language>()) {
    const std::string fileEnding = Format(".{0}.json", LanguageCode(language));
    std::set<std::string> allTexts;
    for (const auto& file : std::filesystem::directory_iterator(RESOURCES / "Localisation"))
      if (file.path().string().ends_with(fileEnding))
        for (const auto& [term, text] : ReadTerms(file.path())) allTexts.insert(Replace(text, "\n", ""));
    int quoteCount = 0;
    for (const auto& [term, text] : ReadTerms(RESOURCES / "Localisation" / ("core" + fileEnding)))
      for (std::sregex_iterator quote(text.begin(), text.end(), QUOTED_NAME), end; quote != end; ++quote, ++quoteCount)
        EXPECT_TRUE(allTexts.contains((*quote)[1])) << name << " " << term << ": " << (*quote)[1];
    EXPECT_GT(quoteCount, 0) << name;
  }
}

// If a term is misspelt, the user sees the term instead of its text.
TEST(Localisation, EveryTermInCodeHasText) {
  Terms english;
  std::set<std::string> termStarts{"Localise(\""};
  for (const auto& file : std::filesystem::directory_iterator(RESOURCES / "Localisation")) {
    if (file.path().stem().extension() != ".en") continue;
    for (const auto& [term, text] : ReadTerms(file.path())) {
      EXPECT_TRUE(english.emplace(term, text).second) << "two files have texts for " << term;
      termStarts.insert('"' + term.substr(0, term.find('/') + 1));
    }
  }
  std::set<std::string> usedTerms;
  for (const auto& file : std::filesystem::recursive_directory_iterator(RESOURCES.parent_path() / "src")) {
    if (file.path().extension() != ".cpp" || file.path().parent_path().filename() == "tests") continue;
    const std::string code = ReadFile(file.path());
    for (const std::string& termStart : termStarts)
      for (auto at = code.find(termStart); at != std::string::npos; at = code.find(termStart, at + 1)) {
        const auto begin = code.find('"', at) + 1;
        const std::string term = code.substr(begin, code.find('"', begin) - begin);
        // Terms that end with "/" or "_" are completed at run time.
        if (!term.ends_with('/') && !term.ends_with('_')) usedTerms.insert(term);
      }
  }
  EXPECT_FALSE(usedTerms.empty());
  for (const std::string& term : usedTerms) EXPECT_TRUE(english.contains(term)) << term;
}

}  // namespace
}  // namespace plom
