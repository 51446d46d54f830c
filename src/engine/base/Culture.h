// Numbers, dates, upper case and sorting as the user's language wants them.
#pragma once

#include <string>
#include <string_view>

#include "DateTime.h"
#include "Text.h"

namespace plom {

// Each uses the current language of Localisation.h.
std::string NumberForUser(double value, int minimumDecimals, int maximumDecimals);
// With a pattern of Format's, such as "F1" or "+0.0;-0.0;0".
std::string NumberForUser(const FormatArgument& value, std::string_view pattern);
// Some parts of a date, UTC, as the language orders them: "yMMMM" is a month with its year, "ccccc" a weekday's letter.
std::string FormatDateForUser(UtcTime time, const char* parts);
std::string ToUpperForUser(std::string_view text);
std::string ToLowerForUser(std::string_view text);
std::string FormatQuestion(std::string_view text);  // with question marks where the language has them
// Negative, 0 or positive, as the user's language sorts.
int CompareForUser(std::string_view a, std::string_view b);
// True when text holds part, ignoring case, blanks at the part's ends, and how its letters are put together.
bool ContainsForUser(std::string_view text, std::string_view part);

}  // namespace plom
