/*
 * Turns text with tags into a list of characters that carry their own style, colour and size.
 * ParseRichText() walks through the text once and passes possible tags to TagState, which holds
 * the current format. Rejected tags stay in the text as ordinary letters.
 */
#include "RichText.h"

#include "Text.h"

namespace plom {
namespace {

class TagState {
 public:
  explicit TagState(const TextFormat& format) : _colourStack{format.Tint}, _sizeStack{format.Size} {
    _isBold = format.Style == FontStyle::Bold || format.Style == FontStyle::BoldItalic;
    _isItalic = format.Style == FontStyle::Italic || format.Style == FontStyle::BoldItalic;
  }

  StyledCharacter CreateCharacter(char32_t codePoint, std::size_t index) const {
    // Relies on the values of FontStyle: 1 is bold, 2 italic and 3 both.
    const auto style = static_cast<FontStyle>((_isBold ? 1 : 0) + (_isItalic ? 2 : 0));
    return {codePoint, static_cast<int>(index), style, _colourStack.back(), _sizeStack.back()};
  }

  // Applies a tag to the letters after it. Returns false if the tag is unknown or has an invalid value.
  bool ApplyTag(const std::string& tag) {
    if (tag == "b" || tag == "/b") {
      // Bold is a switch, not a stack: one closing tag ends it, even after two opening tags or if
      // the format itself is bold.
      _isBold = tag == "b";
    } else if (tag == "i" || tag == "/i") {
      _isItalic = tag == "i";
    } else if (tag.starts_with("color=")) {
      const auto colour = ParseColour(Trim(std::string_view(tag).substr(6)));
      if (!colour) return false;
      _colourStack.push_back(*colour);
    } else if (tag.starts_with("size=")) {
      const auto size = ParseDouble(std::string_view(tag).substr(5));
      if (!size || *size <= 0) return false;
      _sizeStack.push_back(static_cast<float>(*size));
    } else if (tag == "/color") {
      // The format's own colour stays at the bottom, so surplus closing tags are harmless and
      // back() always has a value.
      if (_colourStack.size() > 1) _colourStack.pop_back();
    } else if (tag == "/size") {
      if (_sizeStack.size() > 1) _sizeStack.pop_back();
    } else {
      return false;
    }
    return true;
  }

 private:
  bool _isBold, _isItalic;
  std::vector<Colour> _colourStack;
  std::vector<float> _sizeStack;
};

}  // namespace

std::vector<StyledCharacter> ParseRichText(std::u32string_view text, const TextFormat& format) {
  constexpr std::size_t MAXIMUM_TAG_LENGTH = 24;
  TagState tagState(format);
  std::vector<StyledCharacter> characters;
  characters.reserve(text.size());
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (format.RichText && text[i] == U'<') {
      // The closing bracket must be among the next 24 characters, which limits the search after a
      // lone "<".
      const std::size_t tagLength = text.substr(i + 1, MAXIMUM_TAG_LENGTH).find(U'>');
      if (tagLength != std::u32string_view::npos && tagState.ApplyTag(FromCodePoints(text.substr(i + 1, tagLength)))) {
        // In "<b>A" the tag length is 1, so i becomes 2 and the loop moves on to "A" at 3.
        // Characters thus keep their index in the original text, tags included.
        i += tagLength + 1;
        continue;
      }
    }
    const bool isControl = text[i] < U' ' && text[i] != U'\n' && text[i] != U'\t';
    if (!isControl) characters.push_back(tagState.CreateCharacter(text[i] == U'\t' ? U' ' : text[i], i));
  }
  return characters;
}

}  // namespace plom
