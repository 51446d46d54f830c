// Inspection forms of a company and their filled-in results.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "Json.h"

namespace plom {

// The value 1 is left out, so a number cannot be derived from the position in this list.
enum class FormFieldType { ButtonsGroup = 0, Voice = 2, Photo = 3 };
PLOM_DESCRIBE_ENUM(FormFieldType, ButtonsGroup, Voice, Photo)

enum class GroupType { RadioButton, Checkbox };
PLOM_DESCRIBE_ENUM(GroupType, RadioButton, Checkbox)

struct FormField {
  virtual ~FormField() = default;
  std::string Id;
  std::string Label;
  // No constructor sets this, so each new field starts as ButtonsGroup, which is 0. Code that
  // creates a voice or photo field must set it, because writing takes the "type" text from here.
  FormFieldType Type{};
  bool IsRequired = false;
};
PLOM_DESCRIBE(FormField, Id, Label, Type, IsRequired)

using FormFieldPtr = std::shared_ptr<FormField>;

struct ButtonsGroupField final : FormField {
  std::vector<std::string> DefaultValue;
  std::vector<std::string> Options;
  plom::GroupType GroupType{};
};
// JsonConverter<FormFieldPtr>::Write names these members by hand. A member added only here would
// be missing from the written JSON.
PLOM_DESCRIBE_DERIVED(ButtonsGroupField, FormField, DefaultValue, Options, GroupType)

struct VoiceField final : FormField {};
PLOM_DESCRIBE_DERIVED(VoiceField, FormField)

struct PhotoField final : FormField {};
PLOM_DESCRIBE_DERIVED(PhotoField, FormField)

// The JSON member "type" defines which of the field types is read.
template <>
struct JsonConverter<FormFieldPtr> {
  // Gives null for a JSON null and throws JsonError for a type without a class.
  static FormFieldPtr Read(const JsonValue& value);
  static void Write(JsonWriter& writer, const FormFieldPtr& field);
};

struct InspectionFormViewModel {
  Guid Id;
  std::string Name;
  std::string Schema;
  // An element can be null, because a JSON null is read as a null pointer. Check before use.
  std::vector<FormFieldPtr> Fields;
  UtcTime CreatedAtUtc{};
  UtcTime LastUpdatedAtUtc{};
};
PLOM_DESCRIBE(InspectionFormViewModel, Id, Name, Schema, Fields, CreatedAtUtc, LastUpdatedAtUtc)

struct CompletedFormFieldViewModel {
  std::string Id;
  std::string Label;
  std::string Value;
};
PLOM_DESCRIBE(CompletedFormFieldViewModel, Id, Label, Value)

struct InspectionResultViewModel {
  Guid FormId;
  std::string FormName;
  std::string PlacemarkId;
  std::vector<CompletedFormFieldViewModel> Fields;
  Guid CompanyId;
  Guid DataSourceId;
  std::string DeviceId;
  Guid SessionId;
};
PLOM_DESCRIBE(InspectionResultViewModel, FormId, FormName, PlacemarkId, Fields, CompanyId, DataSourceId, DeviceId,
              SessionId)

}  // namespace plom
