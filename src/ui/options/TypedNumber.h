// Parses numbers that users type. Accepts "." and "," as decimal separators in all languages. The unit is optional.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace plom {

std::optional<double> ParseTypedNumber(std::string text, std::string_view unit);

}  // namespace plom
