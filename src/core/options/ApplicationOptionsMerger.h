// What the user has chosen, within what the company prescribes.
#pragma once

#include "ApplicationOptions.h"

namespace plom {

struct ApplicationOptionsMerger {
  // Custom providers are kept for the companies of defaultOptions only.
  static ApplicationOptionsDto Merge(const ApplicationOptionsDto& defaultOptions,
                                     const ApplicationOptionsDto& localOptions);
};

}  // namespace plom
