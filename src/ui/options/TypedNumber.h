// Numbers as users type them: with either decimal mark, whatever the language, and with or without their unit.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace plom {

std::optional<double> ReadTypedNumber(std::string text, std::string_view unit);

}  // namespace plom
