/*
 * Matches the records of two lists by their JSON text: the texts of the second list go into an
 * index, in which each record of the first is looked up.
 */
#include "EqualRecords.h"

#include <unordered_map>

namespace plom {

std::vector<std::optional<std::size_t>> FindEqualRecords(const std::vector<PlacemarkPtr>& records,
                                                         const std::vector<PlacemarkPtr>& others) {
  std::vector<std::optional<std::size_t>> equalIndices(records.size());
  // Without this exit, a list of null records would still cost the conversion of all others to
  // JSON.
  if (std::ranges::none_of(records, [](const PlacemarkPtr& record) { return record != nullptr; })) return equalIndices;
  std::unordered_multimap<std::string, std::size_t> indicesByJson;
  for (std::size_t i = 0; i < others.size(); ++i)
    if (others[i]) indicesByJson.emplace(ToJson(*others[i]), i);
  for (std::size_t i = 0; i < records.size(); ++i) {
    if (!records[i]) continue;
    const auto matchingRecord = indicesByJson.find(ToJson(*records[i]));
    if (matchingRecord == indicesByJson.end()) continue;
    equalIndices[i] = matchingRecord->second;
    // A matched entry is used up: for records {A, A} and others {A}, the first gets index 0 and
    // the second nullopt.
    indicesByJson.erase(matchingRecord);
  }
  return equalIndices;
}

}  // namespace plom
