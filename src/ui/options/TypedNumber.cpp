/*
 * Removes the first occurrence of the unit in either letter case, then reads "1,5M" as 1.5;
 * infinite and NaN results count as no number.
 */
#include "TypedNumber.h"

#include <cmath>

#include "Text.h"

namespace plom {

std::optional<double> ParseTypedNumber(std::string text, std::string_view unit) {
  if (const auto unitPosition = ToLowerInvariant(text).find(ToLowerInvariant(unit)); unitPosition != std::string::npos)
    text.erase(unitPosition, unit.size());
  std::ranges::replace(text, ',', '.');
  const auto value = ParseDouble(text);
  return value && std::isfinite(*value) ? value : std::nullopt;
}

}  // namespace plom
