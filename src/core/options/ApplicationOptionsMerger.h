// Merges the user's options with those of the company.
#pragma once

#include "ApplicationOptions.h"

namespace plom {

struct ApplicationOptionsMerger {
  // Some options always have the company's value. The result has custom providers only for companies in defaultOptions.
  static ApplicationOptionsDto Merge(const ApplicationOptionsDto& defaultOptions,
                                     const ApplicationOptionsDto& localOptions);
};

}  // namespace plom
