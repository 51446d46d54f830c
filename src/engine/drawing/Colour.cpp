/*
 * Blends colours and converts them to and from hexadecimal text, with channels from 0 to 1 in
 * memory and 0 to 255 in the text.
 */
#include "Colour.h"

#include <cmath>

#include "Text.h"

namespace plom {

// The ratio is not clamped: values outside 0 to 1 go beyond the two colours.
Colour Mix(Colour from, Colour to, float ratio) {
  const auto mixChannel = [ratio](float a, float b) { return a + (b - a) * ratio; };
  return {mixChannel(from.R, to.R), mixChannel(from.G, to.G), mixChannel(from.B, to.B), mixChannel(from.A, to.A)};
}

std::optional<Colour> ParseColour(std::string_view text) {
  if (text.starts_with('#')) text.remove_prefix(1);
  const bool isShort = text.size() == 3 || text.size() == 4;
  if (!isShort && text.size() != 6 && text.size() != 8) return {};
  if (text.find_first_not_of("0123456789abcdefABCDEF") != std::string_view::npos) return {};
  const std::size_t digitsPerChannel = isShort ? 1 : 2;
  // Alpha stays 1 if the text has only three channels.
  std::array<float, 4> channels{1, 1, 1, 1};
  for (std::size_t i = 0; i * digitsPerChannel < text.size(); ++i) {
    const std::string channelDigits(text.substr(i * digitsPerChannel, digitsPerChannel));
    // A short digit is doubled: "8" becomes "88", which is 136 / 255 = 0.53. The check for
    // hexadecimal digits above keeps std::stoi from throwing.
    channels[i] =
        static_cast<float>(std::stoi(isShort ? channelDigits + channelDigits : channelDigits, nullptr, 16)) / 255;
  }
  return Colour{channels[0], channels[1], channels[2], channels[3]};
}

std::string ToText(Colour colour) {
  const auto toByte = [](float channel) {
    return static_cast<int>(std::lround(std::clamp(channel, 0.0f, 1.0f) * 255));
  };
  return Format("#{0:X2}{1:X2}{2:X2}{3:X2}", toByte(colour.R), toByte(colour.G), toByte(colour.B), toByte(colour.A));
}

}  // namespace plom
