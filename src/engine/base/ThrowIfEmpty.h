// Checks required arguments.
#pragma once

#include <stdexcept>
#include <string>

namespace plom {

// Throws std::invalid_argument with the argument's name if the value is a null pointer, an empty Ref or an empty text.
template <class T>
void ThrowIfEmpty(const T& value, const char* name) {
  const bool hasValue = [&] {
    if constexpr (requires { value.empty(); })
      return !value.empty();
    else
      return static_cast<bool>(value);
  }();
  if (!hasValue) throw std::invalid_argument(std::string("Value cannot be null: ") + name);
}

}  // namespace plom
