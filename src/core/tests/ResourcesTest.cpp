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
  for (const auto& [environment, environmentName] : EnumEntries<Environment>()) {
    const AppSettings settings = AppSettings::CreateInstance(environment);
    // The loop takes pointers to avoid copying the strings. A trailing slash is refused too, the
    // form that ReplaceBackendServer() also leaves behind.
    for (const std::string* setting :
         {&settings.BackendServerUrl, &settings.IdentityServerUrl, &settings.RemoteLogServerUrl,
          &settings.LogentriesToken, &settings.ElevationServerUrl, &settings.PlacesServerUrl,
          &settings.GeolocationServerUrl, &settings.CoverageTilesServerUrl, &settings.NetworkTimeHost,
          &settings.DeviceSignInToken, &settings.HelpUrl})
      EXPECT_FALSE(setting->empty() || setting->ends_with('/')) << environmentName;
    EXPECT_GT(settings.AudioRecordingMaxLength, 0) << environmentName;
  }
}

TEST(Configuration, ReplacingBackendUpdatesIdentityServerUrl) {
  AppSettings settings;
  settings.BackendServerUrl = "http://127.0.0.1:80";
  settings.IdentityServerUrl = "http://127.0.0.1:80/identity";
  // This address begins with the whole text of the backend's address, as port 8080 begins with 80.
  // Replacing a mere text prefix would corrupt it, so it must come out unchanged.
  settings.ElevationServerUrl = "http://127.0.0.1:8080";
  settings.ReplaceBackendServer("https://other.example/");
  EXPECT_EQ(settings.BackendServerUrl, "https://other.example");
  EXPECT_EQ(settings.IdentityServerUrl, "https://other.example/identity");
  EXPECT_EQ(settings.ElevationServerUrl, "http://127.0.0.1:8080");
  // An address without a scheme is rejected with an exception.
  EXPECT_THROW(settings.ReplaceBackendServer("other.example"), std::invalid_argument);
}

using Terms = std::map<std::string, std::string>;

// Flattens the two levels of a text file into one map: the key "save" in the category "menu"
// becomes "menu/save".
Terms ReadTerms(const std::filesystem::path& file) {
  Terms terms;
  for (const auto& [category, texts] : FromJson<JsonMap<JsonMap<std::string>>>(ReadFile(file)))
    for (const auto& [key, text] : texts) terms[category + "/" + key] = text;
  return terms;
}

std::vector<std::string> FindPlaceholders(const std::string& text) {
  // The pattern stops after the digits, so "{0}" and "{0:F1}" both give "{0", and a translation
  // may use its own number format.
  static const std::regex PLACEHOLDER("\\{[0-9]+");
  std::vector<std::string> placeholders{std::sregex_token_iterator(text.begin(), text.end(), PLACEHOLDER), {}};
  // Sorted because a translation may need another word order. Duplicates stay, so a placeholder
  // used twice must also occur twice in the translation.
  std::sort(placeholders.begin(), placeholders.end());
  return placeholders;
}

// Each English file must have a translation into every other language, with the same terms and placeholders.
TEST(Localisation, EveryLanguageHasAllTerms) {
  int fileCount = 0;
  for (const auto& file : std::filesystem::directory_iterator(RESOURCES / "Localisation")) {
    // For "core.en.json" the stem is "core.en", whose extension is ".en". Taking the stem once
    // more gives "core".
    if (file.path().stem().extension() != ".en") continue;
    ++fileCount;
    const std::string fileName = file.path().stem().stem().string();
    const Terms englishTerms = ReadTerms(file.path());
    for (const auto& [language, languageName] : EnumEntries<Language>()) {
      const auto translatedFile = RESOURCES / "Localisation" / Format("{0}.{1}.json", fileName, LanguageCode(language));
      // Ends the test here, since there are no terms to compare without the file.
      ASSERT_TRUE(std::filesystem::exists(translatedFile)) << translatedFile;
      const Terms translatedTerms = ReadTerms(translatedFile);
      // Equal counts, together with finding each English term below, prove that both files have
      // the same terms. The loop alone would miss surplus terms in the translation.
      EXPECT_EQ(translatedTerms.size(), englishTerms.size())
          << translatedFile << " has terms that English lacks, or the other way round";
      for (const auto& [term, text] : englishTerms) {
        const auto translatedTerm = translatedTerms.find(term);
        if (translatedTerm == translatedTerms.end() || translatedTerm->second.empty())
          ADD_FAILURE() << translatedFile << " lacks " << term;
        else
          EXPECT_EQ(FindPlaceholders(translatedTerm->second), FindPlaceholders(text)) << translatedFile << " " << term;
      }
    }
  }
  // Without this check the test would pass if the folder had no English file.
  EXPECT_GT(fileCount, 0);
}

// If a message quotes the name of a button, exactly this name must exist as a text of its own.
TEST(Localisation, QuotedButtonNamesExistAsTexts) {
  // The marks are alternatives, not a bracket class, because each takes several bytes in UTF-8 and
  // std::regex matches char by char. The mark “ stands on both sides, since it opens a quote in
  // English and closes one in German. The lazy group ends at the first closing mark, and no-break
  // spaces inside « » stay out of the name.
  static const std::regex QUOTED_NAME("(?:“|”|„|«(?:\u00A0)?|「)(.+?)(?:“|”|(?:\u00A0)?»|」)");
  for (const auto& [language, languageName] : EnumEntries<Language>()) {
    const std::string fileEnding = Format(".{0}.json", LanguageCode(language));
    std::set<std::string> allTexts;
    // Names may come from a file other than the one with the message, so the texts of all files in
    // this language are collected. Line breaks are removed, so that a button text set on two lines
    // still matches its quoted name.
    for (const auto& file : std::filesystem::directory_iterator(RESOURCES / "Localisation"))
      if (file.path().string().ends_with(fileEnding))
        for (const auto& [term, text] : ReadTerms(file.path())) allTexts.insert(Replace(text, "\n", ""));
    int quoteCount = 0;
    for (const auto& [term, text] : ReadTerms(RESOURCES / "Localisation" / ("core" + fileEnding)))
      for (std::sregex_iterator quote(text.begin(), text.end(), QUOTED_NAME), end; quote != end; ++quote, ++quoteCount)
        EXPECT_TRUE(allTexts.contains((*quote)[1])) << languageName << " " << term << ": " << (*quote)[1];
    // Guards against a pattern that no longer matches the quotation marks of a language.
    EXPECT_GT(quoteCount, 0) << languageName;
  }
}

// Searches the source code for terms. Each term must have an English text, else the user would see the term itself.
TEST(Localisation, EveryTermInCodeHasText) {
  Terms englishTerms;
  // Terms are found in two ways: as the argument of Localise(), and as any string literal that
  // starts with an English category, such as "menu/ with its opening quote. The second catches
  // terms that reach the call through a variable or table.
  std::set<std::string> termPrefixes{"Localise(\""};
  for (const auto& file : std::filesystem::directory_iterator(RESOURCES / "Localisation")) {
    if (file.path().stem().extension() != ".en") continue;
    for (const auto& [term, text] : ReadTerms(file.path())) {
      EXPECT_TRUE(englishTerms.emplace(term, text).second) << "two files have texts for " << term;
      termPrefixes.insert('"' + term.substr(0, term.find('/') + 1));
    }
  }
  std::set<std::string> usedTerms;
  for (const auto& file : std::filesystem::recursive_directory_iterator(RESOURCES.parent_path() / "src")) {
    if (file.path().extension() != ".cpp" || file.path().parent_path().filename() == "tests") continue;
    const std::string sourceCode = ReadFile(file.path());
    for (const std::string& termPrefix : termPrefixes)
      for (auto prefixIndex = sourceCode.find(termPrefix); prefixIndex != std::string::npos;
           prefixIndex = sourceCode.find(termPrefix, prefixIndex + 1)) {
        // One prefix ends with the opening quote and the others start with it. In both cases the
        // first quote from prefixIndex on is the opening one, so the term starts right after it
        // and ends before the next quote.
        const auto termIndex = sourceCode.find('"', prefixIndex) + 1;
        const std::string term = sourceCode.substr(termIndex, sourceCode.find('"', termIndex) - termIndex);
        // Skips terms that end with "/" or "_", because the code appends the rest at run time.
        if (!term.ends_with('/') && !term.ends_with('_')) usedTerms.insert(term);
      }
  }
  EXPECT_FALSE(usedTerms.empty());
  for (const std::string& term : usedTerms) EXPECT_TRUE(englishTerms.contains(term)) << term;
}

}  // namespace
}  // namespace plom
