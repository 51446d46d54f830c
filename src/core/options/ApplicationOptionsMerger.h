// Merges the user's options with those of the company.
#pragma once

#include "ApplicationOptions.h"

namespace plom {

struct ApplicationOptionsMerger {
  // Returns the user's options (localOptions). Replaces some values by those of the company (defaultOptions). Keeps
  // custom providers only for companies that occur in defaultOptions.
  static ApplicationOptionsDto Merge(const ApplicationOptionsDto& defaultOptions,
                                     const ApplicationOptionsDto& localOptions);
};

}  // namespace plom
