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

constexpr std::string_view FALLBACK_LANGUAGE = "en";

using Terms = std::map<std::string, std::string, std::less<>>;

struct LocalisationState {
  std::map<std::string, Terms, std::less<>> TermsByLanguage;
  std::string CurrentLanguage{FALLBACK_LANGUAGE};
  // The characters of all texts in the current language and in English. Empty until they are needed.
  std::unordered_set<char32_t> InterfaceLetters;
  Event<> LanguageChanged;
};

LocalisationState& State() {
  static auto* state = new LocalisationState;
  return *state;
}

const std::string* FindText(std::string_view language, std::string_view term) {
  const auto terms = State().TermsByLanguage.find(language);
  if (terms == State().TermsByLanguage.end()) return nullptr;
  const auto text = terms->second.find(term);
  return text == terms->second.end() ? nullptr : &text->second;
}

const std::unordered_set<char32_t>& InterfaceLetters() {
  auto& letters = State().InterfaceLetters;
  if (!letters.empty()) return letters;
  for (const auto& [language, terms] : State().TermsByLanguage) {
    if (language != State().CurrentLanguage && language != FALLBACK_LANGUAGE) continue;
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
  State().InterfaceLetters.clear();
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    const std::string language = file.path().stem().extension().string();  // NAME.LANGUAGE.json
    if (file.path().extension() != ".json" || language.size() != 3) continue;
    Terms& terms = State().TermsByLanguage[language.substr(1)];
    try {
      for (const auto& [category, texts] : FromJson<JsonMap<JsonMap<std::string>>>(ReadFile(file.path())))
        for (const auto& [key, text] : texts) terms[category + "/" + key] = text;
    } catch (const JsonError& error) {
      throw std::runtime_error(file.path().string() + ": " + error.what());
    }
  }
}

std::string Localise(std::string_view term) {
  if (const auto* text = FindText(State().CurrentLanguage, term)) return *text;
  if (const auto* text = FindText(FALLBACK_LANGUAGE, term)) return *text;
  return std::string(term);
}

void SetLanguage(std::string_view code) {
  if (!State().TermsByLanguage.contains(code))
    throw std::invalid_argument("There are no texts in the language " + std::string(code) + ".");
  if (State().CurrentLanguage == code) return;
  State().CurrentLanguage = code;
  State().InterfaceLetters.clear();
  State().LanguageChanged.Invoke();
}

bool IsInterfaceLetter(char32_t letter) {
  constexpr char32_t LATIN_END = 0x100;  // characters below it: Western letters, digits and common signs
  return letter < LATIN_END || InterfaceLetters().contains(letter);
}

std::string CurrentLanguage() { return State().CurrentLanguage; }

std::vector<std::string> Languages() {
  std::vector<std::string> languages;
  for (const auto& [language, terms] : State().TermsByLanguage) languages.push_back(language);
  return languages;
}

Event<>& LanguageChanged() { return State().LanguageChanged; }

}  // namespace plom
