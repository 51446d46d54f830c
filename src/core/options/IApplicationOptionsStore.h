// Where the user's options are kept between runs.
#pragma once

#include <optional>

#include "ApplicationOptions.h"

namespace plom {

class IApplicationOptionsStore {
 public:
  virtual ~IApplicationOptionsStore() = default;
  virtual void Save(const ApplicationOptionsDto& options) = 0;
  virtual std::optional<ApplicationOptionsDto> Load() = 0;  // none before the first save
};

}  // namespace plom
