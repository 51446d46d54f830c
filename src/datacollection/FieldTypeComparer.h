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

  // The next two functions expect a value in the format of ToStoredFormat(). IsRangeValueValid() expects dates as
  // milliseconds since 1970, and accepts neither the minimum nor the maximum itself.
  static bool IsInputfieldValueValid(const std::string& value, FieldType type);
  static bool IsRangeValueValid(const std::string& value, const std::string& min, const std::string& max,
                                FieldType type);
};
PLOM_DESCRIBE_ENUM(FieldTypeComparer::FieldType, Short, Int, Double, Long, Float, String, Guid, DateTime)

}  // namespace plom
