#include "RichText.h"

#include "Text.h"

namespace plom {
namespace {

class TagState {
 public:
  explicit TagState(const TextFormat& format) : _colours{format.Tint}, _sizes{format.Size} {
    _isBold = format.Style == FontStyle::Bold || format.Style == FontStyle::BoldItalic;
    _isItalic = format.Style == FontStyle::Italic || format.Style == FontStyle::BoldItalic;
  }

  StyledCharacter Styled(char32_t codePoint, std::size_t index) const {
    const auto style = static_cast<FontStyle>((_isBold ? 1 : 0) + (_isItalic ? 2 : 0));
    return {codePoint, static_cast<int>(index), style, _colours.back(), _sizes.back()};
  }

  // Applies a tag to the letters after it. Returns false if the tag is unknown or has an invalid value.
  bool Apply(const std::string& tag) {
    if (tag == "b" || tag == "/b") {
      _isBold = tag == "b";
    } else if (tag == "i" || tag == "/i") {
      _isItalic = tag == "i";
    } else if (tag.starts_with("color=")) {
      const auto colour = ParseColour(Trim(std::string_view(tag).substr(6)));
      if (!colour) return false;
      _colours.push_back(*colour);
    } else if (tag.starts_with("size=")) {
      const auto size = ParseDouble(std::string_view(tag).substr(5));
      if (!size || *size <= 0) return false;
      _sizes.push_back(static_cast<float>(*size));
    } else if (tag == "/color") {
      if (_colours.size() > 1) _colours.pop_back();
    } else if (tag == "/size") {
      if (_sizes.size() > 1) _sizes.pop_back();
    } else {
      return false;
    }
    return true;
  }

 private:
  bool _isBold, _isItalic;
  std::vector<Colour> _colours;
  std::vector<float> _sizes;
};

}  // namespace

std::vector<StyledCharacter> ReadRichText(std::u32string_view text, const TextFormat& format) {
  constexpr std::size_t LONGEST_TAG = 24;
  TagState state(format);
  std::vector<StyledCharacter> characters;
  characters.reserve(text.size());
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (format.RichText && text[i] == U'<') {
      const std::size_t length = text.substr(i + 1, LONGEST_TAG).find(U'>');
      if (length != std::u32string_view::npos && state.Apply(FromCodePoints(text.substr(i + 1, length)))) {
        i += length + 1;
        continue;
      }
    }
    const bool isControl = text[i] < U' ' && text[i] != U'\n' && text[i] != U'\t';
    if (!isControl) characters.push_back(state.Styled(text[i] == U'\t' ? U' ' : text[i], i));
  }
  return characters;
}

}  // namespace plom
