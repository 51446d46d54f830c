// Reads lists that may contain invalid records, and keeps the valid ones.
#pragma once

#include "EngineLog.h"
#include "Json.h"

namespace plom {

// Reads a list without its invalid records. For each invalid record, logs a warning that begins with recordName, such
// as "A template", and adds the record's id to skippedIds.
template <class T>
std::vector<T> ReadValidRecords(const JsonValue& list, const char* recordName,
                                std::vector<std::string>* skippedIds = nullptr) {
  std::vector<T> records;
  if (list.IsNull()) return records;
  if (list.Kind() == JsonKind::Array) records.reserve(list.Count());
  list.ForEachElement([&](const JsonValue& element) {
    try {
      records.push_back(element.As<T>());
    } catch (const JsonError& error) {
      const auto recordId = element.Kind() == JsonKind::Object ? element.Member("Id") : std::nullopt;
      WriteLog(LogKind::Warning, Format("{0}{1} is left out: {2}", recordName,
                                        recordId ? " (" + recordId->JsonText() + ")" : "", error.what()));
      if (skippedIds) skippedIds->push_back(recordId ? recordId->JsonText() : element.JsonText());
    }
  });
  return records;
}

// Writes a list of records as JSON, for use in a JsonConverter.
template <class T>
void WriteRecords(JsonWriter& writer, const std::vector<T>& records) {
  writer.BeginArray();
  for (const T& record : records) WriteJson(writer, record);
  writer.EndArray();
}

}  // namespace plom
