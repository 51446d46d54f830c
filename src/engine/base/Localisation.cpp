/*
 * Keeps the texts of all loaded languages in one state for the whole process and finds them by
 * term. LoadLocalisation() adds to this state, so it can be called for several folders. Localise()
 * searches the current language, then English. The set of interface letters is derived from the
 * same texts: loading and a change of language empty it, and IsInterfaceLetter() builds it again
 * when it next needs it.
 */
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

using TextsByTerm = std::map<std::string, std::string, std::less<>>;

struct LocalisationState {
  std::map<std::string, TextsByTerm, std::less<>> TextsByLanguage;
  std::string CurrentLanguage{FALLBACK_LANGUAGE};
  // The characters of all texts in the current language and in English. Empty until they are needed.
  std::unordered_set<char32_t> InterfaceLetters;
  Event<> LanguageChanged;
};

LocalisationState& State() {
  // Never freed, so that the texts and the event stay usable while static objects are destroyed at
  // exit.
  static auto* state = new LocalisationState;
  return *state;
}

const std::string* FindText(std::string_view language, std::string_view term) {
  const auto languageEntry = State().TextsByLanguage.find(language);
  if (languageEntry == State().TextsByLanguage.end()) return nullptr;
  const auto text = languageEntry->second.find(term);
  // The result points into the map. An empty text counts as found, so Localise() returns it
  // without trying English.
  return text == languageEntry->second.end() ? nullptr : &text->second;
}

const std::unordered_set<char32_t>& InterfaceLetters() {
  auto& letters = State().InterfaceLetters;
  if (!letters.empty()) return letters;
  for (const auto& [language, textsByTerm] : State().TextsByLanguage) {
    if (language != State().CurrentLanguage && language != FALLBACK_LANGUAGE) continue;
    // The upper-case form is added too, as it can contain letters that the text itself lacks.
    for (const auto& [term, text] : textsByTerm)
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
    const std::string languageExtension = file.path().stem().extension().string();  // ".en" for menu.en.json
    // The size of 3 is the dot and two letters: "menu.json" gives an empty extension and
    // "menu.eng.json" gives ".eng", so both are skipped.
    if (file.path().extension() != ".json" || languageExtension.size() != 3) continue;
    TextsByTerm& textsByTerm = State().TextsByLanguage[languageExtension.substr(1)];
    try {
      for (const auto& [category, texts] : FromJson<JsonMap<JsonMap<std::string>>>(ReadFile(file.path())))
        for (const auto& [key, text] : texts) textsByTerm[category + "/" + key] = text;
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
  if (!State().TextsByLanguage.contains(code))
    throw std::invalid_argument("There are no texts in the language " + std::string(code) + ".");
  if (State().CurrentLanguage == code) return;
  // The event comes last, so that its handlers already get the texts and letters of the new
  // language.
  State().CurrentLanguage = code;
  State().InterfaceLetters.clear();
  State().LanguageChanged.Invoke();
}

bool IsInterfaceLetter(char32_t letter) {
  constexpr char32_t LATIN_END = 0x100;  // characters below it: Western letters, digits and common signs
  // For é (U+00E9) the comparison is enough. For ł (U+0142) the set is needed, and built if it is
  // empty.
  return letter < LATIN_END || InterfaceLetters().contains(letter);
}

std::string CurrentLanguage() { return State().CurrentLanguage; }

std::vector<std::string> Languages() {
  std::vector<std::string> languages;
  for (const auto& [language, textsByTerm] : State().TextsByLanguage) languages.push_back(language);
  return languages;
}

Event<>& LanguageChanged() { return State().LanguageChanged; }

}  // namespace plom
