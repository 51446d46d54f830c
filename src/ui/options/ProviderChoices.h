// Built-in providers and those of the company in one list: the company's count on from the last built-in one.
#pragma once

#include "Guid.h"
#include "WidgetEvents.h"

namespace plom {

class ProviderChoices {
 public:
  ProviderChoices(Choices builtIn, const JsonMap<std::string>& custom);  // custom: id to name

  const Choices& Names() const { return _names; }
  // One that the company no longer lists gives way to the built-in one.
  int IndexOf(int builtIn, const std::optional<Guid>& custom) const;
  std::optional<Guid> CustomProviderAt(int number) const;  // none for a built-in one

 private:
  Choices _names;
  int _firstCustom;
  std::vector<Guid> _ids;
};

}  // namespace plom
