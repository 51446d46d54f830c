// Helper functions for texts and lists.
#pragma once

#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace plom {

std::string ToLowerFirstChar(std::string_view text);
std::string ToUpperFirstChar(std::string_view text);

// Splits a list into consecutive parts of this size. The last part may be shorter. The parts are views of the list: do
// not use them after the list is changed or destroyed.
template <class T>
std::vector<std::span<const T>> Batch(const std::vector<T>& source, std::size_t size) {
  if (size == 0) throw std::invalid_argument("A batch needs a size of at least 1.");
  std::vector<std::span<const T>> batches;
  for (std::size_t start = 0; start < source.size(); start += size)
    batches.push_back(std::span(source).subspan(start, std::min(size, source.size() - start)));
  return batches;
}

}  // namespace plom
