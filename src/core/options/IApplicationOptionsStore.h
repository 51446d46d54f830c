// Where the user's options are kept between runs.
#pragma once

#include <optional>

#include <stdexcept>

#include "ApplicationOptions.h"

namespace plom {

// What was stored is no options; it has been put aside, so that saving loses nothing.
class BrokenOptions : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

class IApplicationOptionsStore {
 public:
  virtual ~IApplicationOptionsStore() = default;
  virtual void Save(const ApplicationOptionsDto& options) = 0;
  // None before the first save. Any other failure than BrokenOptions means that the options may still be there.
  virtual std::optional<ApplicationOptionsDto> Load() = 0;
};

}  // namespace plom
