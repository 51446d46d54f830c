#include "TypedNumber.h"

#include <cmath>

#include "Text.h"

namespace plom {

std::optional<double> ReadTypedNumber(std::string text, std::string_view unit) {
  if (const auto at = ToLowerInvariant(text).find(ToLowerInvariant(unit)); at != std::string::npos)
    text.erase(at, unit.size());
  std::ranges::replace(text, ',', '.');
  const auto value = ParseDouble(text);
  return value && std::isfinite(*value) ? value : std::nullopt;
}

}  // namespace plom
