#include "TextAndLists.h"

#include "Culture.h"
#include "Text.h"

namespace plom {
namespace {

// Converts the first letter of the text, in any alphabet, to upper or lower case.
std::string ChangeCaseOfFirstLetter(std::string_view text, std::string (*changeCase)(std::string_view)) {
  std::u32string characters = ToCodePoints(text);
  if (characters.empty()) return {};
  const std::string changedLetter = changeCase(FromCodePoints(characters.substr(0, 1)));
  const bool isSingleLetter = ToCodePoints(changedLetter).size() == 1;  // false for "ß", which becomes "SS"
  return isSingleLetter ? changedLetter + FromCodePoints(characters.substr(1)) : std::string(text);
}

}  // namespace

std::string ToLowerFirstChar(std::string_view text) { return ChangeCaseOfFirstLetter(text, ToLowerForUser); }
std::string ToUpperFirstChar(std::string_view text) { return ChangeCaseOfFirstLetter(text, ToUpperForUser); }

}  // namespace plom
