#include "Company.h"

#include "EngineLog.h"

namespace plom {

InspectionFormList JsonConverter<InspectionFormList>::Read(const JsonValue& value) {
  InspectionFormList forms;
  if (value.IsNull()) return forms;
  value.ForEachElement([&](const JsonValue& form) {
    try {
      forms.push_back(form.As<InspectionFormViewModel>());
    } catch (const JsonError& error) {
      WriteLog(LogKind::Warning, std::string("An inspection form is left out: ") + error.what());
    }
  });
  return forms;
}

void JsonConverter<InspectionFormList>::Write(JsonWriter& writer, const InspectionFormList& forms) {
  WriteJson(writer, static_cast<const std::vector<InspectionFormViewModel>&>(forms));
}

}  // namespace plom
