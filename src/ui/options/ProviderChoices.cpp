#include "ProviderChoices.h"

namespace plom {

ProviderChoices::ProviderChoices(Choices builtInChoices, const JsonMap<std::string>& customNames)
    : _allChoices(std::move(builtInChoices)), _firstCustomIndex(static_cast<int>(_allChoices.size())) {
  for (const auto& [id, name] : customNames)
    if (const auto guid = Guid::Parse(id)) {
      _allChoices.emplace_back(name, static_cast<int>(_allChoices.size()));
      _customProviderIds.push_back(*guid);
    }
}

int ProviderChoices::IndexOf(int builtInIndex, const std::optional<Guid>& customProvider) const {
  const auto id = customProvider ? std::ranges::find(_customProviderIds, *customProvider) : _customProviderIds.end();
  return id == _customProviderIds.end() ? builtInIndex
                                        : _firstCustomIndex + static_cast<int>(id - _customProviderIds.begin());
}

std::optional<Guid> ProviderChoices::CustomProviderAt(int index) const {
  return index < _firstCustomIndex
             ? std::nullopt
             : std::optional(_customProviderIds.at(static_cast<std::size_t>(index - _firstCustomIndex)));
}

}  // namespace plom
