/*
 * Reads a form field as the class that its "type" text names, and writes it back with the members
 * of that class.
 */
#include "InspectionForms.h"

namespace plom {

FormFieldPtr JsonConverter<FormFieldPtr>::Read(const JsonValue& value) {
  if (value.IsNull()) return nullptr;
  const std::string fieldType = value.RequiredMember("type").AsText();
  // Case does not matter, so "buttonsgroup" is accepted too.
  if (EqualsIgnoreCase(fieldType, "ButtonsGroup"))
    return std::make_shared<ButtonsGroupField>(value.As<ButtonsGroupField>());
  if (EqualsIgnoreCase(fieldType, "Voice")) return std::make_shared<VoiceField>(value.As<VoiceField>());
  if (EqualsIgnoreCase(fieldType, "Photo")) return std::make_shared<PhotoField>(value.As<PhotoField>());
  throw JsonError("Unsupported type of field" + fieldType);
}

void JsonConverter<FormFieldPtr>::Write(JsonWriter& writer, const FormFieldPtr& field) {
  if (!field) return writer.Null();
  writer.BeginObject();
  writer.Name("type");
  // The text comes from the field's Type, but the members below follow its actual class. Both must
  // agree, or reading the result gives another class.
  writer.Value(std::string_view(ToText(field->Type)));
  const auto writeMember = [&](std::string_view name, const auto& value) {
    writer.Name(name);
    WriteJson(writer, value);
  };
  writeMember("Id", field->Id);
  writeMember("Label", field->Label);
  writeMember("IsRequired", field->IsRequired);
  // Only a buttons group has members beyond the common ones. For voice and photo fields, the
  // object ends after IsRequired.
  if (const auto* buttonsGroup = dynamic_cast<const ButtonsGroupField*>(field.get())) {
    writeMember("DefaultValue", buttonsGroup->DefaultValue);
    writeMember("Options", buttonsGroup->Options);
    writeMember("GroupType", buttonsGroup->GroupType);
  }
  writer.EndObject();
}

}  // namespace plom
