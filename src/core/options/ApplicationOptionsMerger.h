// Merges the user's options with those of the company.
#pragma once

#include "ApplicationOptions.h"

namespace plom {

struct ApplicationOptionsMerger {
  // Returns localOptions, but with some values of the company, and providers only for companies in defaultOptions.
  static ApplicationOptionsDto Merge(const ApplicationOptionsDto& defaultOptions,
                                     const ApplicationOptionsDto& localOptions);
};

}  // namespace plom
