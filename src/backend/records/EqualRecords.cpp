#include "EqualRecords.h"

#include <unordered_map>

namespace plom {

std::vector<std::optional<std::size_t>> FindEqual(const std::vector<PlacemarkPtr>& records,
                                                  const std::vector<PlacemarkPtr>& others) {
  std::vector<std::optional<std::size_t>> equal(records.size());
  if (std::ranges::none_of(records, [](const PlacemarkPtr& record) { return record != nullptr; })) return equal;
  std::unordered_multimap<std::string, std::size_t> known;
  for (std::size_t i = 0; i < others.size(); ++i)
    if (others[i]) known.emplace(ToJson(*others[i]), i);
  for (std::size_t i = 0; i < records.size(); ++i) {
    if (!records[i]) continue;
    const auto same = known.find(ToJson(*records[i]));
    if (same == known.end()) continue;
    equal[i] = same->second;
    known.erase(same);
  }
  return equal;
}

}  // namespace plom
