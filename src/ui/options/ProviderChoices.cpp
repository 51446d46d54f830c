#include "ProviderChoices.h"

namespace plom {

ProviderChoices::ProviderChoices(Choices builtInChoices, const JsonMap<std::string>& customNames)
    : _allChoices(std::move(builtInChoices)), _firstCustomIndex(static_cast<int>(_allChoices.size())) {
  for (const auto& [id, name] : customNames)
    if (const auto guid = Guid::Parse(id)) {
      _allChoices.emplace_back(name, static_cast<int>(_allChoices.size()));
      _customIds.push_back(*guid);
    }
}

int ProviderChoices::IndexOf(int builtInIndex, const std::optional<Guid>& customProvider) const {
  const auto id = customProvider ? std::ranges::find(_customIds, *customProvider) : _customIds.end();
  return id == _customIds.end() ? builtInIndex : _firstCustomIndex + static_cast<int>(id - _customIds.begin());
}

std::optional<Guid> ProviderChoices::CustomProviderAt(int index) const {
  return index < _firstCustomIndex ? std::nullopt
                                   : std::optional(_customIds.at(static_cast<std::size_t>(index - _firstCustomIndex)));
}

}  // namespace plom
