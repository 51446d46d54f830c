/*
 * Maps type names to FieldType, brings typed numbers into one notation and tests texts against the
 * limits of a type. The functions keep no state but build on each other: a number goes through
 * ToStoredFormat() first, and its result suits the two checks, which correct nothing. Both checks
 * read numbers with ParseNumber(), while a date is ISO 8601 in one and an integer in the other.
 */
#include "FieldTypeComparer.h"

#include <cmath>
#include <limits>
#include <map>
#include <regex>
#include <stdexcept>
#include <utility>

#include "DateTime.h"
#include "Text.h"

namespace plom {
namespace {

using FieldType = FieldTypeComparer::FieldType;

// Returns nothing for a text that is no number or lies outside the type, so 40000 is a valid Int
// but no Short. DateTime is read as an integer because range limits are milliseconds.
std::optional<double> ParseNumber(const std::string& value, FieldType type) {
  if (FieldTypeComparer::IsInteger(type) || type == FieldType::DateTime) {
    const auto number = ParseInteger(value);
    const bool fitsType = number && (type != FieldType::Short || std::in_range<std::int16_t>(*number)) &&
                          (type != FieldType::Int || std::in_range<std::int32_t>(*number));
    return fitsType ? std::optional<double>(static_cast<double>(*number)) : std::nullopt;
  }
  const auto number = ParseDouble(value);
  const double maxNumber =
      type == FieldType::Float ? std::numeric_limits<float>::max() : std::numeric_limits<double>::max();
  // A Float is parsed as a double first, so 1e39 is rejected only here, as it exceeds the largest
  // float of about 3.4e38.
  return number && std::abs(*number) <= maxNumber ? number : std::nullopt;
}

void ThrowIfGuid(FieldType type) {
  if (type == FieldType::Guid) throw std::invalid_argument("[FieldTypeComparer]: Field with type GUID can`t be parsed");
}

// Removes the separators from numbers such as 1.234 and 1,234,567. Other texts stay as they are.
std::string RemoveGroupSeparators(std::string number) {
  static const std::regex GROUPED_NUMBER(R"(-?[0-9]{1,3}((\.[0-9]{3})+|(,[0-9]{3})+))");
  if (std::regex_match(number, GROUPED_NUMBER))
    std::erase_if(number, [](char letter) { return letter == '.' || letter == ','; });
  return number;
}

}  // namespace

FieldType FieldTypeComparer::GetFieldValueType(const std::string& fieldType) {
  static const std::map<std::string, FieldType> TYPES_BY_NAME{
      {"int16", FieldType::Short}, {"int32", FieldType::Int},        {"double", FieldType::Double},
      {"int64", FieldType::Long},  {"single", FieldType::Float},     {"string", FieldType::String},
      {"guid", FieldType::Guid},   {"datetime", FieldType::DateTime}};
  if (fieldType.empty()) throw std::invalid_argument("[FieldTypeComparer]: Argument null or empty");
  const auto typeEntry = TYPES_BY_NAME.find(ToLowerInvariant(fieldType));
  if (typeEntry == TYPES_BY_NAME.end())
    throw std::invalid_argument("[FieldTypeComparer]: Object with type " + fieldType + " is not supported");
  return typeEntry->second;
}

bool FieldTypeComparer::IsInteger(FieldType type) {
  return type == FieldType::Short || type == FieldType::Int || type == FieldType::Long;
}

std::string FieldTypeComparer::ToStoredFormat(std::string value, FieldType type) {
  if (!IsNumber(type)) return value;
  const std::string trimmedValue(Trim(value));
  const std::size_t separatorIndex = trimmedValue.find_last_of(".,");
  if (separatorIndex == std::string::npos) return trimmedValue;
  // A separator that occurs twice can't be decimal, so 1,234,567 becomes 1234567, while 1.23.456
  // matches no grouping and stays.
  if (std::ranges::count(trimmedValue, trimmedValue[separatorIndex]) > 1) return RemoveGroupSeparators(trimmedValue);
  const std::string integerPart = RemoveGroupSeparators(trimmedValue.substr(0, separatorIndex));
  // 1.234,5 gives the integer part 1234 and so 1234.5. In 1.2,5 the part 1.2 isn't grouped in
  // threes, so its point remains and the trimmed text is returned unconverted.
  return integerPart.find_first_of(".,") == std::string::npos
             ? integerPart + "." + trimmedValue.substr(separatorIndex + 1)
             : trimmedValue;
}

bool FieldTypeComparer::IsInputfieldValueValid(const std::string& value, FieldType type) {
  ThrowIfGuid(type);
  if (type == FieldType::String) return true;
  return type == FieldType::DateTime ? ParseIsoTime(value).has_value() : ParseNumber(value, type).has_value();
}

bool FieldTypeComparer::IsRangeValueValid(const std::string& value, const std::string& min, const std::string& max,
                                          FieldType type) {
  ThrowIfGuid(type);
  if (type == FieldType::String) return true;
  const auto number = ParseNumber(value, type), minimum = ParseNumber(min, type), maximum = ParseNumber(max, type);
  // A limit that can't be parsed fails the check, just as an unreadable value does.
  return number && minimum && maximum && *minimum < *number && *number < *maximum;
}

}  // namespace plom
