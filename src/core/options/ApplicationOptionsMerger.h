// Merges the user's options with those of the company.
#pragma once

#include "ApplicationOptions.h"

namespace plom {

struct ApplicationOptionsMerger {
  // Returns the user's options, localOptions, with these changes: some values always come from defaultOptions, the
  // options of the company. Custom providers are only kept for companies that occur in defaultOptions.
  static ApplicationOptionsDto Merge(const ApplicationOptionsDto& defaultOptions,
                                     const ApplicationOptionsDto& localOptions);
};

}  // namespace plom
