// Texts for the user in the current language. A term such as "SystemMessages/retrieving_gis_data" identifies a text.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "Event.h"

namespace plom {

// Loads all files NAME.LANGUAGE.json in the folder. Their format is {"Category": {"key": "text"}}, which gives the term
// "Category/key".
void LoadLocalisation(const std::filesystem::path& folder);

// Returns the text in the current language, else in English, else the term itself.
std::string Localise(std::string_view term);

// Selects a language by its two-letter code. Throws std::invalid_argument if there are no texts in this language.
void SetLanguage(std::string_view code);
std::string CurrentLanguage();
std::vector<std::string> Languages();
Event<>& LanguageChanged();

}  // namespace plom
