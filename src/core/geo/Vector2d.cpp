/*
 * Formats a vector's x and y with five decimals, separated by a comma.
 */
#include "Vector2d.h"

#include <charconv>

namespace plom {
namespace {

void AppendNumber(std::string& text, double value) {
  constexpr int DECIMALS = 5;
  constexpr int MAX_CHARACTERS = 330;  // enough for the largest double
  char digits[MAX_CHARACTERS];
  // std::to_chars writes no terminating zero, so the returned end pointer limits the copy.
  text.append(digits, std::to_chars(digits, digits + MAX_CHARACTERS, value, std::chars_format::fixed, DECIMALS).ptr);
}

}  // namespace

std::string ToText(const Vector2d& vector) {
  std::string text;
  AppendNumber(text, vector.x);
  text += ',';
  AppendNumber(text, vector.y);
  return text;
}

}  // namespace plom
