/*
 * Appends the company's providers to the built-in choices and converts between positions in this
 * joined list and provider ids. Both lookups rely on the custom entries and their ids having the
 * same order, shifted by the number of built-in choices.
 */
#include "ProviderChoices.h"

namespace plom {

ProviderChoices::ProviderChoices(Choices builtInChoices, const JsonMap<std::string>& customProviderNames)
    : _allChoices(std::move(builtInChoices)), _firstCustomIndex(static_cast<int>(_allChoices.size())) {
  for (const auto& [id, name] : customProviderNames)
    if (const auto guid = Guid::Parse(id)) {
      // An id that does not parse adds neither a choice nor an id, so both lists stay aligned.
      _allChoices.emplace_back(name, static_cast<int>(_allChoices.size()));
      _customProviderIds.push_back(*guid);
    }
}

int ProviderChoices::IndexOf(int builtInIndex, const std::optional<Guid>& customProvider) const {
  const auto foundId =
      customProvider ? std::ranges::find(_customProviderIds, *customProvider) : _customProviderIds.end();
  return foundId == _customProviderIds.end()
             ? builtInIndex
             : _firstCustomIndex + static_cast<int>(foundId - _customProviderIds.begin());
}

std::optional<Guid> ProviderChoices::CustomProviderAt(int index) const {
  return index < _firstCustomIndex
             ? std::nullopt
             : std::optional(_customProviderIds.at(static_cast<std::size_t>(index - _firstCustomIndex)));
}

}  // namespace plom
