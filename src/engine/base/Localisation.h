// Texts for the user by term ("SystemMessages/retrieving_gis_data") in the current language.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "Event.h"

namespace plom {

// Reads every resources/Localisation/ROOM.LANGUAGE.json below the folder: {"Category": {"key": "text"}}.
void LoadLocalisation(const std::filesystem::path& folder);

// The text in the current language, else in English, else the term itself.
std::string Localise(std::string_view term);

// Two-letter codes; an unknown one is an std::invalid_argument and changes nothing.
void SetLanguage(std::string_view code);
std::string CurrentLanguage();
std::vector<std::string> Languages();
Event<>& LanguageChanged();

}  // namespace plom
