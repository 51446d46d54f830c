#include "TextAndLists.h"

#include "Culture.h"
#include "Text.h"

namespace plom {
namespace {

// Applies the function to the first letter of the text, in any alphabet.
std::string ChangeFirstLetter(std::string_view text, std::string (*change)(std::string_view)) {
  std::u32string letters = ToCodePoints(text);
  if (letters.empty()) return {};
  const std::string first = change(FromCodePoints(letters.substr(0, 1)));
  const bool isOneLetter = ToCodePoints(first).size() == 1;  // "ß" has no single upper-case letter
  return isOneLetter ? first + FromCodePoints(letters.substr(1)) : std::string(text);
}

}  // namespace

std::string ToLowerFirstChar(std::string_view text) { return ChangeFirstLetter(text, ToLowerForUser); }
std::string ToUpperFirstChar(std::string_view text) { return ChangeFirstLetter(text, ToUpperForUser); }

}  // namespace plom
