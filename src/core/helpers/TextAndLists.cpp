#include "TextAndLists.h"

#include "Culture.h"
#include "Text.h"

namespace plom {
namespace {

// Converts the first letter of the text, in any alphabet, to upper or lower case.
std::string ChangeFirstLetter(std::string_view text, std::string (*changeLetter)(std::string_view)) {
  std::u32string letters = ToCodePoints(text);
  if (letters.empty()) return {};
  const std::string changedLetter = changeLetter(FromCodePoints(letters.substr(0, 1)));
  const bool isSingleLetter = ToCodePoints(changedLetter).size() == 1;  // false for "ß", which becomes "SS"
  return isSingleLetter ? changedLetter + FromCodePoints(letters.substr(1)) : std::string(text);
}

}  // namespace

std::string ToLowerFirstChar(std::string_view text) { return ChangeFirstLetter(text, ToLowerForUser); }
std::string ToUpperFirstChar(std::string_view text) { return ChangeFirstLetter(text, ToUpperForUser); }

}  // namespace plom
