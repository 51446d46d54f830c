// Reading lists in which one broken record must not cost the others.
#pragma once

#include "EngineLog.h"
#include "Json.h"

namespace plom {

// Leaves out what cannot be read, with a warning that begins with what it is ("A template"), and lists its ids.
template <class T>
std::vector<T> ReadValidRecords(const JsonValue& list, const char* what,
                                std::vector<std::string>* skippedIds = nullptr) {
  std::vector<T> records;
  if (list.IsNull()) return records;
  if (list.Kind() == JsonKind::Array) records.reserve(list.Count());
  list.ForEachElement([&](const JsonValue& element) {
    try {
      records.push_back(element.As<T>());
    } catch (const JsonError& error) {
      const auto id = element.Kind() == JsonKind::Object ? element.Member("Id") : std::nullopt;
      WriteLog(LogKind::Warning,
               Format("{0}{1} is left out: {2}", what, id ? " (" + id->Json() + ")" : "", error.what()));
      if (skippedIds) skippedIds->push_back(id ? id->Json() : element.Json());
    }
  });
  return records;
}

// For a JsonConverter of such a list.
template <class T>
void WriteRecords(JsonWriter& writer, const std::vector<T>& records) {
  writer.BeginArray();
  for (const T& record : records) WriteJson(writer, record);
  writer.EndArray();
}

}  // namespace plom
