// Checks of what a caller must hand over.
#pragma once

#include <stdexcept>
#include <string>

namespace plom {

// An std::invalid_argument that names what is missing.
template <class T>
void ExpectGiven(const T& value, const char* name) {
  if (!value) throw std::invalid_argument(std::string("Value cannot be null: ") + name);
}

}  // namespace plom
