// Stores the user's options between runs.
#pragma once

#include <optional>

#include <stdexcept>

#include "ApplicationOptions.h"

namespace plom {

// Thrown if the stored options are invalid. The store renames them if possible, so that saving does not replace them.
class BrokenOptions : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

class IApplicationOptionsStore {
 public:
  virtual ~IApplicationOptionsStore() = default;
  virtual void Save(const ApplicationOptionsDto& options) = 0;
  // Returns std::nullopt if nothing has been saved yet. Throws BrokenOptions if the stored options are invalid. After
  // any other exception, the stored options may still be valid.
  virtual std::optional<ApplicationOptionsDto> Load() = 0;
};

}  // namespace plom
