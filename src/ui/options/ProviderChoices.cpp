#include "ProviderChoices.h"

namespace plom {

ProviderChoices::ProviderChoices(Choices builtIn, const JsonMap<std::string>& custom)
    : _names(std::move(builtIn)), _firstCustom(static_cast<int>(_names.size())) {
  for (const auto& [id, name] : custom)
    if (const auto guid = Guid::Parse(id)) {
      _names.emplace_back(name, static_cast<int>(_names.size()));
      _ids.push_back(*guid);
    }
}

int ProviderChoices::IndexOf(int builtIn, const std::optional<Guid>& custom) const {
  const auto id = custom ? std::ranges::find(_ids, *custom) : _ids.end();
  return id == _ids.end() ? builtIn : _firstCustom + static_cast<int>(id - _ids.begin());
}

std::optional<Guid> ProviderChoices::CustomProviderAt(int number) const {
  return number < _firstCustom ? std::nullopt : std::optional(_ids.at(static_cast<std::size_t>(number - _firstCustom)));
}

}  // namespace plom
