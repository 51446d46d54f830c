// One list of the built-in providers and the company's own. The company's providers come last.
#pragma once

#include "Guid.h"
#include "WidgetEvents.h"

namespace plom {

class ProviderChoices {
 public:
  ProviderChoices(Choices builtIn, const JsonMap<std::string>& custom);  // custom: names by id

  const Choices& Names() const { return _names; }
  // Returns the index of the custom provider. If there is none, or the company no longer has it, returns builtIn.
  int IndexOf(int builtIn, const std::optional<Guid>& custom) const;
  std::optional<Guid> CustomProviderAt(int index) const;  // std::nullopt for a built-in provider

 private:
  Choices _names;
  int _firstCustomIndex;
  std::vector<Guid> _customIds;
};

}  // namespace plom
