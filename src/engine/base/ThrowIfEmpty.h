// The one check of what a caller must hand over.
#pragma once

#include <stdexcept>
#include <string>

namespace plom {

// An std::invalid_argument that names what is missing: a null pointer, a reference to nothing, an empty text.
template <class T>
void ThrowIfEmpty(const T& value, const char* name) {
  const bool isGiven = [&] {
    if constexpr (requires { value.empty(); })
      return !value.empty();
    else
      return static_cast<bool>(value);
  }();
  if (!isGiven) throw std::invalid_argument(std::string("Value cannot be null: ") + name);
}

}  // namespace plom
