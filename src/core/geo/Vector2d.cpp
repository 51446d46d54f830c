#include "Vector2d.h"

#include <charconv>

namespace plom {
namespace {

void AppendFixed(std::string& text, double value) {
  constexpr int DECIMALS = 5;
  constexpr int LONGEST = 330;  // the largest double, written out
  char digits[LONGEST];
  text.append(digits, std::to_chars(digits, digits + LONGEST, value, std::chars_format::fixed, DECIMALS).ptr);
}

}  // namespace

std::string ToText(const Vector2d& vector) {
  std::string text;
  AppendFixed(text, vector.x);
  text += ',';
  AppendFixed(text, vector.y);
  return text;
}

}  // namespace plom
