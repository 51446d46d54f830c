#include "TypedNumber.h"

#include <charconv>
#include <cmath>

#include "Text.h"

namespace plom {

std::optional<double> ReadTypedNumber(std::string text, std::string_view unit) {
  if (const auto at = ToLowerInvariant(text).find(ToLowerInvariant(unit)); at != std::string::npos)
    text.erase(at, unit.size());
  std::ranges::replace(text, ',', '.');
  const std::string number(Trim(text));
  const char* first = number.data() + (number.starts_with('+') ? 1 : 0);
  const char* last = number.data() + number.size();
  double value = 0;
  const auto read = std::from_chars(first, last, value);
  if (read.ec != std::errc() || read.ptr != last || !std::isfinite(value)) return {};
  return value;
}

}  // namespace plom
