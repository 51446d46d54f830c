#include "Localisation.h"

#include <map>
#include <unordered_set>

#include "Culture.h"
#include "Files.h"
#include "InterfaceLetters.h"
#include "Json.h"
#include "Text.h"

namespace plom {
namespace {

constexpr std::string_view FALLBACK = "en";

using Terms = std::map<std::string, std::string, std::less<>>;

struct LocalisationState {
  std::map<std::string, Terms, std::less<>> ByLanguage;
  std::string Current{FALLBACK};
  std::unordered_set<char32_t> Letters;  // used in texts of the current language and English; empty until needed
  Event<> Changed;
};

LocalisationState& State() {
  static auto* state = new LocalisationState;
  return *state;
}

const std::string* Find(std::string_view language, std::string_view term) {
  const auto terms = State().ByLanguage.find(language);
  if (terms == State().ByLanguage.end()) return nullptr;
  const auto text = terms->second.find(term);
  return text == terms->second.end() ? nullptr : &text->second;
}

const std::unordered_set<char32_t>& Letters() {
  auto& letters = State().Letters;
  if (!letters.empty()) return letters;
  for (const auto& [language, terms] : State().ByLanguage) {
    if (language != State().Current && language != FALLBACK) continue;
    for (const auto& [term, text] : terms)
      for (const std::string& variant : {text, ToUpperForUser(text)}) {
        const std::u32string characters = ToCodePoints(variant);
        letters.insert(characters.begin(), characters.end());
      }
  }
  return letters;
}

}  // namespace

void LoadLocalisation(const std::filesystem::path& folder) {
  State().Letters.clear();
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    const std::string language = file.path().stem().extension().string();  // NAME.LANGUAGE.json
    if (file.path().extension() != ".json" || language.size() != 3) continue;
    Terms& terms = State().ByLanguage[language.substr(1)];
    try {
      for (const auto& [category, texts] : FromJson<JsonMap<JsonMap<std::string>>>(ReadFile(file.path())))
        for (const auto& [key, text] : texts) terms[category + "/" + key] = text;
    } catch (const JsonError& error) {
      throw std::runtime_error(file.path().string() + ": " + error.what());
    }
  }
}

std::string Localise(std::string_view term) {
  if (const auto* text = Find(State().Current, term)) return *text;
  if (const auto* text = Find(FALLBACK, term)) return *text;
  return std::string(term);
}

void SetLanguage(std::string_view code) {
  if (!State().ByLanguage.contains(code))
    throw std::invalid_argument("There are no texts in the language " + std::string(code) + ".");
  if (State().Current == code) return;
  State().Current = code;
  State().Letters.clear();
  State().Changed.Invoke();
}

bool IsInterfaceLetter(char32_t letter) {
  constexpr char32_t LATIN_END = 0x100;  // characters below it: Western letters, digits and common signs
  return letter < LATIN_END || Letters().contains(letter);
}

std::string CurrentLanguage() { return State().Current; }

std::vector<std::string> Languages() {
  std::vector<std::string> languages;
  for (const auto& [language, terms] : State().ByLanguage) languages.push_back(language);
  return languages;
}

Event<>& LanguageChanged() { return State().Changed; }

}  // namespace plom
