// Which values an attribute may have, by the name of its type.
#pragma once

#include <string>

#include "Describe.h"

namespace plom {

struct FieldTypeComparer {
  enum class FieldType { Short, Int, Double, Long, Float, String, Guid, DateTime };

  // In any letter case. An empty or unknown name is an std::invalid_argument.
  static FieldType GetFieldValueType(const std::string& fieldType);
  static bool IsGuid(const std::string& fieldType) { return GetFieldValueType(fieldType) == FieldType::Guid; }
  static bool IsDateTime(const std::string& fieldType) { return GetFieldValueType(fieldType) == FieldType::DateTime; }
  static bool IsInteger(FieldType type);
  static bool IsNumber(FieldType type) {
    return IsInteger(type) || type == FieldType::Double || type == FieldType::Float;
  }

  // As the record keeps it: with a point, whichever mark the user's language has for decimals, and without groups. A
  // single mark is the decimal one. What is no number stays as it is.
  static std::string ToStoredFormat(std::string value, FieldType type);

  // Of what ToStoredFormat gives. The limits themselves are out of range; dates are milliseconds since 1970.
  static bool IsInputfieldValueValid(const std::string& value, FieldType type);
  static bool IsRangeValueValid(const std::string& value, const std::string& min, const std::string& max,
                                FieldType type);
};
PLOM_DESCRIBE_ENUM(FieldTypeComparer::FieldType, Short, Int, Double, Long, Float, String, Guid, DateTime)

}  // namespace plom
