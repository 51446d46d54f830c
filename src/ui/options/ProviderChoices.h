// The choices for map or terrain providers: the built-in providers, followed by the company's own.
#pragma once

#include "Guid.h"
#include "WidgetEvents.h"

namespace plom {

class ProviderChoices {
 public:
  ProviderChoices(Choices builtInChoices,
                  const JsonMap<std::string>& customProviderNames);  // customProviderNames: the names by provider id

  const Choices& AllChoices() const { return _allChoices; }
  // Returns the index of the custom provider. Returns builtInIndex if customProvider is empty, or if the company no
  // longer has this provider.
  int IndexOf(int builtInIndex, const std::optional<Guid>& customProvider) const;
  std::optional<Guid> CustomProviderAt(int index) const;  // std::nullopt for a built-in provider

 private:
  Choices _allChoices;
  int _firstCustomIndex;
  std::vector<Guid> _customProviderIds;
};

}  // namespace plom
