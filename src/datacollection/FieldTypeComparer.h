// Checks if a text is a valid value for an attribute's type.
#pragma once

#include <string>

#include "Describe.h"

namespace plom {

struct FieldTypeComparer {
  enum class FieldType { Short, Int, Double, Long, Float, String, Guid, DateTime };

  // Converts the name of a type, in upper or lower case. Throws std::invalid_argument if it is empty or unknown.
  static FieldType GetFieldValueType(const std::string& fieldType);
  static bool IsGuid(const std::string& fieldType) { return GetFieldValueType(fieldType) == FieldType::Guid; }
  static bool IsDateTime(const std::string& fieldType) { return GetFieldValueType(fieldType) == FieldType::DateTime; }
  static bool IsInteger(FieldType type);
  static bool IsNumber(FieldType type) {
    return IsInteger(type) || type == FieldType::Double || type == FieldType::Float;
  }

  // Converts a number to the format of the records: with a decimal point, and without group separators. If there is
  // only one separator, it is the decimal separator, whether it is a point or a comma. Invalid numbers are not
  // corrected.
  static std::string ToStoredFormat(std::string value, FieldType type);

  // True if the value is valid for the type: a number in the format of ToStoredFormat(), or a date in ISO 8601.
  static bool IsInputfieldValueValid(const std::string& value, FieldType type);
  // True if min < value < max. Numbers have the format of ToStoredFormat(), dates are milliseconds since 1970.
  static bool IsRangeValueValid(const std::string& value, const std::string& min, const std::string& max,
                                FieldType type);
};
PLOM_DESCRIBE_ENUM(FieldTypeComparer::FieldType, Short, Int, Double, Long, Float, String, Guid, DateTime)

}  // namespace plom
