#include "Extras.h"

#include <cmath>

#include "Text.h"

namespace plom {

Extras::Extras(const std::vector<std::pair<std::string, std::string>>& data, LogPtr log) : _log(std::move(log)) {
  for (const auto& [key, value] : data) {
    _data[ToLowerInvariant(key)] = value;
    _raw += (_raw.empty() ? "" : ",") + key + ": " + value;
  }
}

const std::string* Extras::Find(std::string_view key) const {
  const auto found = _data.find(ToLowerInvariant(key));
  return found == _data.end() ? nullptr : &found->second;
}

template <class T>
T Extras::GetParsedValue(std::string_view key, T defaultValue, std::optional<T> (*parse)(std::string_view)) const {
  const std::string* value = Find(key);
  if (!value) return defaultValue;
  if (value->empty()) return T();
  if (const std::optional<T> parsed = parse(*value)) return *parsed;
  _log->LogTraceFormat("Can't convert parameter '{0}' with value {1} to type {2}, default value is used, details {3}",
                       key, *value, std::is_integral_v<T> ? "int" : "double", "it is not a valid number.");
  return defaultValue;
}

double Extras::GetDouble(std::string_view key, double defaultValue) const {
  return GetParsedValue<double>(key, defaultValue, [](std::string_view text) {
    const auto number = ParseDouble(text);
    return number && std::isfinite(*number) ? number : std::nullopt;
  });
}

int Extras::GetInteger(std::string_view key, int defaultValue) const {
  return GetParsedValue<int>(key, defaultValue, [](std::string_view text) {
    const auto number = ParseInteger(text);
    return number && std::in_range<int>(*number) ? std::optional(static_cast<int>(*number)) : std::nullopt;
  });
}

std::string Extras::GetText(std::string_view key, const std::string& defaultValue) const {
  const std::string* value = Find(key);
  return value ? *value : defaultValue;
}

}  // namespace plom
