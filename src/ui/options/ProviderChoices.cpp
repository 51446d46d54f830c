#include "ProviderChoices.h"

namespace plom {

ProviderChoices::ProviderChoices(Choices builtIn, const JsonMap<std::string>& custom)
    : _names(std::move(builtIn)), _firstCustomIndex(static_cast<int>(_names.size())) {
  for (const auto& [id, name] : custom)
    if (const auto guid = Guid::Parse(id)) {
      _names.emplace_back(name, static_cast<int>(_names.size()));
      _customIds.push_back(*guid);
    }
}

int ProviderChoices::IndexOf(int builtIn, const std::optional<Guid>& custom) const {
  const auto id = custom ? std::ranges::find(_customIds, *custom) : _customIds.end();
  return id == _customIds.end() ? builtIn : _firstCustomIndex + static_cast<int>(id - _customIds.begin());
}

std::optional<Guid> ProviderChoices::CustomProviderAt(int index) const {
  return index < _firstCustomIndex ? std::nullopt
                                   : std::optional(_customIds.at(static_cast<std::size_t>(index - _firstCustomIndex)));
}

}  // namespace plom
