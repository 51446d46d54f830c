// Formats, sorts and searches text by the rules of the user's language.
#pragma once

#include <string>
#include <string_view>

#include "DateTime.h"
#include "Text.h"

namespace plom {

// All functions use the current language of Localisation.h.
std::string FormatNumberForUser(double value, int minimumDecimals, int maximumDecimals);
// Formats the value by a pattern as in Format(), such as "F1" or "+0.0;-0.0;0".
std::string FormatNumberForUser(const FormatArgument& value, std::string_view pattern);
// Formats a UTC date in the language's order. "parts" says in ICU letters what the text contains: "yMMMM" is month and
// year, "ccccc" the weekday as one letter.
std::string FormatDateForUser(UtcTime time, const char* parts);
std::string ToUpperForUser(std::string_view text);
std::string ToLowerForUser(std::string_view text);
std::string FormatQuestion(std::string_view text);  // adds the question marks of the language
// Compares by the sort order of the language: negative if a comes before b, 0 if they are equal, else positive.
int CompareForUser(std::string_view a, std::string_view b);
// True if text contains part. Ignores case, blanks at both ends of part, and different Unicode forms of the same
// letter.
bool ContainsForUser(std::string_view text, std::string_view part);

}  // namespace plom
