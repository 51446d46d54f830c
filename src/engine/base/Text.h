// Formats and parses text for machines: UTF-8, independent of language and locale. For texts that the user sees, use
// Culture.h.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "DateTime.h"
#include "Guid.h"

namespace plom {

// The value of a placeholder in Format(). Accepts every type with a function ToText(value), such as the enums that are
// listed by PLOM_DESCRIBE_ENUM.
class FormatArgument {
 public:
  FormatArgument(bool value);
  FormatArgument(int value);
  FormatArgument(unsigned value);
  FormatArgument(long value);
  FormatArgument(unsigned long value);
  FormatArgument(long long value);
  FormatArgument(unsigned long long value);
  FormatArgument(float value);
  FormatArgument(double value);
  FormatArgument(const char* value);
  FormatArgument(std::string_view value);
  FormatArgument(const std::string& value);
  FormatArgument(UtcTime value);
  FormatArgument(const Guid& value);
  template <class T>
  requires requires(const T& value) { ToText(value); }
  FormatArgument(const T& value) : _value(std::string(ToText(value))) {}
  // std::nullopt is written as empty text.
  template <class T>
  FormatArgument(const std::optional<T>& value) : _value(std::string()) {
    if (value) *this = FormatArgument(*value);
  }

  // Formats the value by a pattern such as "F5", "0.##", "+0;-0;0" (for positive, negative, zero), "D2" or
  // "yyyy-MM-ddTHH:mm:ss.fffZ". An empty pattern gives the general form.
  std::string FormatValue(std::string_view pattern) const;

 private:
  std::variant<bool, std::int64_t, std::uint64_t, float, double, std::string, UtcTime> _value;
};

// Replaces numbered placeholders: Format("{0:F5},{1:0.##}", longitude, depth). "{{" and "}}" stand for braces. Throws
// std::invalid_argument if an argument is missing.
std::string FormatWithArguments(std::string_view pattern, std::initializer_list<FormatArgument> arguments);

template <class... Arguments>
std::string Format(std::string_view pattern, const Arguments&... arguments) {
  return FormatWithArguments(pattern, {FormatArgument(arguments)...});
}

// General form: up to 15 significant digits for double, 7 for float, no trailing zeros.
std::string NumberText(double value);
std::string NumberText(float value);

// Return std::nullopt unless the text is a number of this type. The decimal point is ".". Ignore blanks at both ends.
std::optional<double> ParseDouble(std::string_view text);
std::optional<std::int64_t> ParseInteger(std::string_view text);

std::string ToLowerInvariant(std::string_view text);  // ASCII letters only
std::string ToUpperInvariant(std::string_view text);
bool EqualsIgnoreCase(std::string_view a, std::string_view b);
std::string_view Trim(std::string_view text);
std::vector<std::string> Split(std::string_view text, char separator);
std::string Join(const std::vector<std::string>& parts, std::string_view separator);
std::string Replace(std::string_view text, std::string_view from, std::string_view to);

std::string PercentEncode(std::string_view text);  // encodes all bytes except letters, digits and "-._~"
std::string PercentDecode(std::string_view text);
std::string ToBase64(std::string_view bytes);
std::string FromBase64(std::string_view text);  // throws std::invalid_argument if the text is not Base64

// Converts UTF-8 to code points and back. Invalid bytes become U+FFFD.
std::u32string ToCodePoints(std::string_view text);
std::string FromCodePoints(std::u32string_view codePoints);

}  // namespace plom
