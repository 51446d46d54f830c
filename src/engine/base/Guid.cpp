#include "Guid.h"

#include <cstring>
#include <random>

namespace plom {
namespace {

constexpr std::array<std::int8_t, 256> HEX_DIGIT_VALUES = [] {
  std::array<std::int8_t, 256> values;
  values.fill(-1);
  for (int i = 0; i < 16; ++i) values[static_cast<unsigned char>("0123456789abcdef"[i])] = static_cast<std::int8_t>(i);
  for (int i = 10; i < 16; ++i) values[static_cast<unsigned char>('A' + i - 10)] = static_cast<std::int8_t>(i);
  return values;
}();

}  // namespace

Guid Guid::New() {
  thread_local std::random_device randomDevice;
  Guid guid;
  for (std::size_t i = 0; i < guid._bytes.size(); i += sizeof(std::uint32_t)) {
    const std::uint32_t randomBits = randomDevice();
    std::memcpy(&guid._bytes[i], &randomBits, sizeof randomBits);
  }
  guid._bytes[6] = static_cast<std::uint8_t>(0x40 | (guid._bytes[6] & 0x0F));  // version 4: random
  guid._bytes[8] = static_cast<std::uint8_t>(0x80 | (guid._bytes[8] & 0x3F));
  return guid;
}

std::optional<Guid> Guid::Parse(std::string_view text) {
  if (text.size() == 38 && text.front() == '{' && text.back() == '}') text = text.substr(1, 36);
  const bool hasHyphens = text.size() == 36;
  if (!hasHyphens && text.size() != 32) return {};
  Guid guid;
  const char* nextCharacter = text.data();
  int combinedDigits = 0;  // becomes negative if a character is no hexadecimal digit
  for (std::size_t i = 0; i < guid._bytes.size(); ++i) {
    const bool isGroupStart = i == 4 || i == 6 || i == 8 || i == 10;
    if (hasHyphens && isGroupStart && *nextCharacter++ != '-') return {};
    const int highDigit = HEX_DIGIT_VALUES[static_cast<unsigned char>(*nextCharacter++)];
    const int lowDigit = HEX_DIGIT_VALUES[static_cast<unsigned char>(*nextCharacter++)];
    combinedDigits |= highDigit | lowDigit;
    guid._bytes[i] = static_cast<std::uint8_t>(highDigit << 4 | lowDigit);
  }
  if (combinedDigits < 0) return {};
  return guid;
}

std::string Guid::Text() const {
  constexpr std::string_view HEX_DIGITS = "0123456789abcdef";
  std::string text;
  text.reserve(36);
  for (std::size_t i = 0; i < _bytes.size(); ++i) {
    if (i == 4 || i == 6 || i == 8 || i == 10) text += '-';
    text += {HEX_DIGITS[_bytes[i] >> 4], HEX_DIGITS[_bytes[i] & 15]};
  }
  return text;
}

}  // namespace plom

std::size_t std::hash<plom::Guid>::operator()(const plom::Guid& guid) const noexcept {
  std::uint64_t halves[2];
  std::memcpy(halves, guid._bytes.data(), sizeof halves);
  return halves[0] ^ (halves[1] * 0x9E3779B97F4A7C15u);
}
