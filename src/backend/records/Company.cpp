/*
 * Converts a company's list of inspection forms from and to JSON.
 */
#include "Company.h"

#include "ReadValidRecords.h"

namespace plom {

InspectionFormList JsonConverter<InspectionFormList>::Read(const JsonValue& value) {
  return {ReadValidRecords<InspectionFormViewModel>(value, "An inspection form")};
}

void JsonConverter<InspectionFormList>::Write(JsonWriter& writer, const InspectionFormList& forms) {
  // The cast picks the conversion of the plain vector; passing the list itself would lead back to
  // this method.
  WriteJson(writer, static_cast<const std::vector<InspectionFormViewModel>&>(forms));
}

}  // namespace plom
