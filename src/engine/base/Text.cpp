/*
 * Turns values into text and text into values, byte by byte and without the global locale.
 * Formatting starts in FormatWithArguments(), which finds the placeholders and passes each pattern
 * to its FormatArgument. This selects by the stored type, and numbers continue to FormatInteger()
 * or FormatNumber(), which select by the first character of the pattern: a letter such as F, G, D
 * or X, or else a pattern of digits with up to three sections. The remaining functions parse
 * numbers, edit strings, and convert percent encoding, Base64 and UTF-8. They share no changing
 * state.
 */
#include "Text.h"

#include <cerrno>
#include <charconv>
#include <clocale>
#include <cstdlib>

namespace plom {
namespace {

constexpr int MAX_NUMBER_LENGTH = 512;  // enough for the largest double with 200 decimals
constexpr char32_t REPLACEMENT_CHARACTER = 0xFFFD;

// Passes its arguments on to std::to_chars(), so the caller selects the form: shortest text, fixed
// or general with a precision, or an integer with a base. Text that does not fit into the buffer
// leads to an exception and is not cut off.
template <class... Arguments>
std::string ToChars(Arguments... arguments) {
  char text[MAX_NUMBER_LENGTH];
  const auto [end, error] = std::to_chars(text, text + MAX_NUMBER_LENGTH, arguments...);
  if (error != std::errc()) throw std::invalid_argument("The number has too many decimals to be written.");
  return {text, end};
}

// Returns true if the complete text is a number, and stores the number in value. Phones without std::from_chars for
// decimals use strtod_l(), which would also accept hexadecimal numbers and leading blanks, so these are rejected first.
bool ParseCompleteNumber(std::string_view text, double& value) {
#ifdef __cpp_lib_to_chars
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  // The end must be reached, so "12abc" is rejected although it starts with a number.
  return error == std::errc() && end == text.data() + text.size();
#else
  static const locale_t invariantLocale = newlocale(LC_ALL_MASK, "C", nullptr);
  if (text.find_first_of(" \t\n\v\f\r+") == 0 || text.find_first_of("xX") != std::string_view::npos) return false;
  // strtod_l() needs a terminating zero, which a string_view does not guarantee.
  const std::string number(text);
  char* end = nullptr;
  // strtod_l() sets errno on failure but does not clear it on success, so an old error would
  // otherwise be taken for a new one.
  errno = 0;
  value = strtod_l(number.c_str(), &end, invariantLocale);
  // ERANGE may also be set for tiny numbers that can still be represented. Only a result of zero
  // or infinity counts as out of range.
  const bool isOutOfRange = errno == ERANGE && (value == 0 || std::isinf(value));
  return !isOutOfRange && end == number.c_str() + number.size();
#endif
}

// Handles zero and the non-finite values itself, because std::to_chars() would write "-0", "nan"
// and "inf".
std::string FormatGeneral(double value, int significantDigits) {
  if (value == 0) return "0";  // not "-0"
  if (std::isnan(value)) return "NaN";
  if (std::isinf(value)) return value > 0 ? "Infinity" : "-Infinity";
  return ToChars(value, std::chars_format::general, significantDigits);
}

// Writes a number with this many decimals. Rounds halves away from zero: with two decimals, 0.125 becomes 0.13.
std::string FormatFixed(double value, int decimals) {
  if (!std::isfinite(value)) return FormatGeneral(value, 1);
  // Without a precision, this gives the fewest digits that read back as the same double, so 2.675
  // is "2.675" and not its longer binary value.
  const std::string shortestText = ToChars(value, std::chars_format::fixed);
  const auto pointIndex = shortestText.find('.');
  const bool hasMoreDecimals =
      pointIndex != std::string::npos && shortestText.size() - pointIndex - 1 > static_cast<std::size_t>(decimals);
  // No digit is dropped here, so std::to_chars() only has to fill up: 0.5 with three decimals
  // becomes "0.500". Replacing a zero value by 0 removes the sign of -0.0.
  if (!hasMoreDecimals) return ToChars(value == 0 ? 0 : value, std::chars_format::fixed, decimals);
  // Rounds the decimal text, not the binary value: 2.675 becomes 2.68, although its binary value is slightly less.
  std::string roundedText = shortestText.substr(0, pointIndex + 1 + decimals);
  // Adds one to the last kept digit and carries to the left. 9.995 with two decimals is cut to
  // "9.99". The nines become zeros, which gives "0.00", and the 1 inserted in front makes it
  // "10.00". For a negative number, the 1 goes behind the minus sign.
  if (shortestText[pointIndex + 1 + decimals] >= '5') {
    auto digitIndex = roundedText.size();
    while (digitIndex > 0) {
      char& digit = roundedText[--digitIndex];
      if (digit == '.' || digit == '-') continue;
      if (digit != '9') {
        ++digit;
        break;
      }
      digit = '0';
      const bool isFirstDigit = digitIndex == 0 || roundedText[digitIndex - 1] == '-';
      if (isFirstDigit) {
        roundedText.insert(digitIndex, 1, '1');
        break;
      }
    }
  }
  // With no decimals, the text was cut just behind the point, as in "3.", so the point is removed.
  if (decimals == 0) roundedText.pop_back();
  // A small negative number can be rounded to zero: -0.001 with two decimals gives "-0.00", which
  // is returned as "0.00".
  const bool isZero = roundedText.find_first_not_of("-0.") == std::string::npos;
  return isZero && roundedText.front() == '-' ? roundedText.substr(1) : roundedText;
}

// Adds leading zeros, so that there are at least this many digits before the decimal point.
std::string AddLeadingZeros(std::string number, std::size_t minIntegerDigits) {
  const bool isNegative = number.starts_with('-');
  // Without a point, find() returns npos and the text's size is used instead. The minus sign is
  // not a digit: "-5" has one digit, and with a minimum of three it becomes "-005".
  const auto integerDigitCount = std::min(number.find('.'), number.size()) - isNegative;
  if (integerDigitCount < minIntegerDigits) number.insert(isNegative, minIntegerDigits - integerDigitCount, '0');
  return number;
}

// Formats a number by a pattern of 0 and #, such as "0.##", "0000" or "#.0".
std::string FormatDecimal(double value, std::string_view pattern) {
  const auto pointIndex = pattern.find('.');
  const std::string_view integerPattern = pattern.substr(0, pointIndex);
  const std::string_view decimalPattern = pointIndex == std::string_view::npos ? "" : pattern.substr(pointIndex + 1);
  std::string text = FormatFixed(value, static_cast<int>(decimalPattern.size()));
  // The decimals up to the last 0 in the pattern are required, and those after it are optional.
  // "0.0#" requires one and allows two.
  const auto requiredDecimals = decimalPattern.rfind('0') == std::string_view::npos ? 0 : decimalPattern.rfind('0') + 1;
  // The count stops the loop at the point, so zeros of the integer part are kept. With "0.##", 1.5
  // is first "1.50" and then "1.5", while 100 is first "100.00", then "100." and finally "100".
  for (auto writtenDecimals = decimalPattern.size(); writtenDecimals > requiredDecimals && text.back() == '0';
       --writtenDecimals)
    text.pop_back();
  if (text.back() == '.') text.pop_back();
  return AddLeadingZeros(std::move(text),
                         static_cast<std::size_t>(std::count(integerPattern.begin(), integerPattern.end(), '0')));
}

// Formats a number by a pattern with text before and after it, such as "+0.0 m".
std::string FormatWithSurroundingText(double value, std::string_view pattern) {
  constexpr std::string_view NUMBER_CHARACTERS = "0#.";
  const auto numberStart = std::min(pattern.find_first_of(NUMBER_CHARACTERS), pattern.size());
  const auto numberEnd = std::min(pattern.find_first_not_of(NUMBER_CHARACTERS, numberStart), pattern.size());
  std::string text = numberStart == numberEnd
                         ? std::string()
                         : FormatDecimal(value, pattern.substr(numberStart, numberEnd - numberStart));
  // A minus sign stays in front of the text before the number: -5 with the pattern "x0" becomes
  // "-x5".
  text.insert(text.starts_with('-') ? 1 : 0, pattern.substr(0, numberStart));
  return text.append(pattern.substr(numberEnd));
}

// Formats a number by the pattern's section for its sign. "+0;-0;0" has sections for positive numbers, negative numbers
// and zero. Numbers that are rounded to zero use the section for zero, or the first section if there are only two.
std::string FormatBySign(double value, std::string_view pattern) {
  const auto sections = Split(pattern, ';');
  // NaN and the infinities contain no digits from 1 to 9, so the check below would take them for
  // zero. They use the first section and bring their own sign.
  if (sections.size() == 1 || !std::isfinite(value)) return FormatWithSurroundingText(value, sections.front());
  // Formats the absolute value, because the section for negative numbers writes its own sign. With
  // "+0;-0;0", -2 becomes "-2". -0.3 first becomes "-0", which has no digit above zero, so the
  // third section writes "0".
  const std::string text = FormatWithSurroundingText(std::abs(value), sections[value < 0 ? 1 : 0]);
  const bool isZero = text.find_first_of("123456789") == std::string::npos;
  return isZero ? FormatWithSurroundingText(0, sections[sections.size() > 2 ? 2 : 0]) : text;
}

// Reads the number after the pattern's letter: "F5" gives 5. If no digits follow,
// std::from_chars() leaves the default unchanged. The pattern must not be empty.
int DigitCountInPattern(std::string_view pattern, int defaultCount) {
  int digitCount = defaultCount;
  std::from_chars(pattern.data() + 1, pattern.data() + pattern.size(), digitCount);
  return digitCount;
}

// Needs a pattern with at least one character, since it reads the first one. FormatValue() handles
// empty patterns before it calls this.
std::string FormatNumber(double value, std::string_view pattern) {
  constexpr int DEFAULT_DECIMALS = 2;
  switch (pattern.front()) {
    case 'F':
    case 'f': return FormatFixed(value, DigitCountInPattern(pattern, DEFAULT_DECIMALS));
    case 'G':
    case 'g': return FormatGeneral(value, DigitCountInPattern(pattern, std::numeric_limits<double>::digits10));
    case 'D':
    case 'd':
    case 'X':
    case 'x': throw std::invalid_argument("Only whole numbers can be written as " + std::string(pattern) + ".");
    default: return FormatBySign(value, pattern);
  }
}

// Handles the patterns that need whole numbers, and passes the others on as a double, which
// represents all whole numbers exactly only up to 2^53.
template <class Integer>
std::string FormatInteger(Integer value, std::string_view pattern) {
  const auto minDigits = [&] { return static_cast<std::size_t>(DigitCountInPattern(pattern, 1)); };
  switch (pattern.front()) {
    case 'D':
    case 'd': return AddLeadingZeros(ToChars(value), minDigits());
    // Negative numbers are written in two's complement with 64 bits, so -1 becomes 16 times F,
    // even if the argument was an int.
    case 'X': return ToUpperInvariant(AddLeadingZeros(ToChars(static_cast<std::uint64_t>(value), 16), minDigits()));
    case 'x': return AddLeadingZeros(ToChars(static_cast<std::uint64_t>(value), 16), minDigits());
    default: return FormatNumber(static_cast<double>(value), pattern);
  }
}

bool IsUnreservedInUrl(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '.' ||
         c == '_' || c == '~';
}

int HexDigitValue(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return -1;
}

constexpr std::string_view BASE64_LETTERS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

}  // namespace

FormatArgument::FormatArgument(bool value) : _value(value) {}
FormatArgument::FormatArgument(int value) : _value(std::int64_t{value}) {}
FormatArgument::FormatArgument(unsigned value) : _value(std::uint64_t{value}) {}
FormatArgument::FormatArgument(long value) : _value(std::int64_t{value}) {}
FormatArgument::FormatArgument(unsigned long value) : _value(std::uint64_t{value}) {}
FormatArgument::FormatArgument(long long value) : _value(std::int64_t{value}) {}
FormatArgument::FormatArgument(unsigned long long value) : _value(std::uint64_t{value}) {}
FormatArgument::FormatArgument(float value) : _value(value) {}
FormatArgument::FormatArgument(double value) : _value(value) {}
// Without this overload, a string literal would select the bool constructor, because the
// conversion from pointer to bool is preferred to a conversion to a class. A null pointer becomes
// empty text.
FormatArgument::FormatArgument(const char* value) : _value(std::string(value ? value : "")) {}
FormatArgument::FormatArgument(std::string_view value) : _value(std::string(value)) {}
FormatArgument::FormatArgument(const std::string& value) : _value(value) {}
FormatArgument::FormatArgument(UtcTime value) : _value(value) {}
FormatArgument::FormatArgument(const Guid& value) : _value(value.Text()) {}

// Booleans and strings ignore the pattern. For the other types, an empty pattern selects the
// general form and does not reach the functions that read the pattern's first character.
std::string FormatArgument::FormatValue(std::string_view pattern) const {
  return std::visit(
      [&](const auto& value) -> std::string {
        using T = std::decay_t<decltype(value)>;
        if constexpr (std::is_same_v<T, bool>) {
          return value ? "True" : "False";
        } else if constexpr (std::is_same_v<T, std::string>) {
          return value;
        } else if constexpr (std::is_same_v<T, UtcTime>) {
          return FormatTime(value, pattern.empty() ? "yyyy-MM-ddTHH:mm:ssZ" : pattern);
        } else if constexpr (std::is_same_v<T, float>) {
          // Converts the float to double by its decimal text, so that 0.1f becomes 0.1 and not 0.100000001.
          return pattern.empty() ? NumberText(value) : FormatNumber(*ParseDouble(ToChars(value)), pattern);
        } else if constexpr (std::is_same_v<T, double>) {
          return pattern.empty() ? NumberText(value) : FormatNumber(value, pattern);
        } else {
          return pattern.empty() ? ToChars(value) : FormatInteger(value, pattern);
        }
      },
      _value);
}

// Copies the text and replaces the placeholders in one pass. In "{0:F5}", the index ends at the
// colon, and "F5" goes to FormatValue(). The first closing brace ends a placeholder, so its
// pattern cannot contain one.
std::string FormatWithArguments(std::string_view pattern, std::initializer_list<FormatArgument> arguments) {
  std::string text;
  text.reserve(pattern.size() + 16 * arguments.size());
  for (std::size_t i = 0; i < pattern.size(); ++i) {
    const char c = pattern[i];
    // Checked before placeholders, so "{{0}}" gives "{0}" and uses no argument.
    const bool isDoubledBrace = i + 1 < pattern.size() && pattern[i + 1] == c;
    if (c != '{' && c != '}') {
      text += c;
    } else if (isDoubledBrace) {
      text += c;
      ++i;
    } else {
      const auto closeBrace = pattern.find('}', i);
      std::size_t argumentIndex = 0;
      const char* indexStart = pattern.data() + i + 1;
      const auto [indexEnd, error] = std::from_chars(indexStart, pattern.data() + pattern.size(), argumentIndex);
      // The closing brace is checked before indexEnd is read. If there is one, the number ends
      // there at the latest, so indexEnd points into the pattern. A single closing brace outside a
      // placeholder is an error.
      if (c == '}' || closeBrace == std::string_view::npos || error != std::errc() ||
          (*indexEnd != '}' && *indexEnd != ':'))
        throw std::invalid_argument("Format pattern is broken: " + std::string(pattern));
      if (argumentIndex >= arguments.size())
        throw std::invalid_argument("Format pattern asks for more values than given: " + std::string(pattern));
      const char* placeholderEnd = pattern.data() + closeBrace;
      text += std::data(arguments)[argumentIndex].FormatValue(
          *indexEnd == ':' ? std::string_view(indexEnd + 1, placeholderEnd) : std::string_view());
      // The loop's increment then moves past the closing brace.
      i = closeBrace;
    }
  }
  return text;
}

// 15 digits hide the usual binary rounding errors: 0.1 + 0.2 is written as 0.3. The text may
// therefore not read back as exactly the same double.
std::string NumberText(double value) { return FormatGeneral(value, std::numeric_limits<double>::digits10); }
std::string NumberText(float value) { return FormatGeneral(value, std::numeric_limits<float>::digits10 + 1); }

std::optional<double> ParseDouble(std::string_view text) {
  text = Trim(text);
  // std::from_chars() does not accept a leading plus sign, so one is removed here.
  if (text.starts_with('+')) text.remove_prefix(1);
  double value = 0;
  return !text.empty() && ParseCompleteNumber(text, value) ? std::optional(value) : std::nullopt;
}

std::optional<std::int64_t> ParseInteger(std::string_view text) {
  text = Trim(text);
  if (text.starts_with('+')) text.remove_prefix(1);
  std::int64_t value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  // A number outside the range of 64 bits is an error too: 9223372036854775808 gives std::nullopt,
  // not a wrapped value.
  if (text.empty() || error != std::errc() || end != text.data() + text.size()) return {};
  return value;
}

std::string ToLowerInvariant(std::string_view text) {
  std::string lowerText(text);
  // Bytes of multi-byte UTF-8 characters lie outside A to Z, so they stay unchanged.
  for (char& c : lowerText)
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  return lowerText;
}

std::string ToUpperInvariant(std::string_view text) {
  std::string upperText(text);
  for (char& c : upperText)
    if (c >= 'a' && c <= 'z') c -= 'a' - 'A';
  return upperText;
}

bool EqualsIgnoreCase(std::string_view a, std::string_view b) {
  const auto toLower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 'a' - 'A') : c; };
  return std::equal(a.begin(), a.end(), b.begin(), b.end(), [&](char x, char y) { return toLower(x) == toLower(y); });
}

// Returns a view into the caller's text, which must outlive the result. Text that consists of
// blanks gives an empty view.
std::string_view Trim(std::string_view text) {
  constexpr std::string_view BLANKS = " \t\r\n";
  const auto first = text.find_first_not_of(BLANKS);
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(BLANKS) - first + 1);
}

// Keeps empty parts: "a;;b" gives "a", "" and "b". Even an empty text gives one part, so
// FormatBySign() can rely on a first section.
std::vector<std::string> Split(std::string_view text, char separator) {
  std::vector<std::string> parts;
  while (true) {
    const auto end = text.find(separator);
    parts.emplace_back(text.substr(0, end));
    if (end == std::string_view::npos) return parts;
    text.remove_prefix(end + 1);
  }
}

std::string Join(const std::vector<std::string>& parts, std::string_view separator) {
  std::string text;
  for (const std::string& part : parts) {
    // Compares addresses and not contents, so a later part that equals the first one still gets
    // its separator.
    if (&part != &parts.front()) text += separator;
    text += part;
  }
  return text;
}

std::string Replace(std::string_view text, std::string_view from, std::string_view to) {
  // An empty search text would match at the start again and again, and the loop would not end.
  if (from.empty()) return std::string(text);
  std::string result;
  while (true) {
    const auto matchIndex = text.find(from);
    result += text.substr(0, matchIndex);
    if (matchIndex == std::string_view::npos) return result;
    result += to;
    // Goes on behind the match, so inserted text is not searched again: replacing "aa" by "b" in
    // "aaa" gives "ba".
    text.remove_prefix(matchIndex + from.size());
  }
}

std::string PercentEncode(std::string_view text) {
  constexpr std::string_view HEX_DIGITS = "0123456789ABCDEF";
  std::string encodedText;
  for (const char c : text) {
    if (IsUnreservedInUrl(c)) {
      encodedText += c;
    } else {
      // char may be signed, and a negative value would give a wrong index. The letter é has the
      // bytes C3 A9 and becomes "%C3%A9".
      const auto byte = static_cast<unsigned char>(c);
      encodedText += {'%', HEX_DIGITS[byte >> 4], HEX_DIGITS[byte & 15]};
    }
  }
  return encodedText;
}

std::string PercentDecode(std::string_view text) {
  std::string decodedText;
  for (std::size_t i = 0; i < text.size(); ++i) {
    // An incomplete or invalid escape is no error: its percent sign is copied, and the following
    // characters are read normally.
    const bool isEscape =
        text[i] == '%' && i + 2 < text.size() && HexDigitValue(text[i + 1]) >= 0 && HexDigitValue(text[i + 2]) >= 0;
    decodedText += isEscape ? static_cast<char>(HexDigitValue(text[i + 1]) * 16 + HexDigitValue(text[i + 2])) : text[i];
    if (isEscape) i += 2;
  }
  return decodedText;
}

std::string ToBase64(std::string_view bytes) {
  std::string text;
  text.reserve((bytes.size() + 2) / 3 * 4);
  for (std::size_t i = 0; i < bytes.size(); i += 3) {
    const std::size_t byteCount = std::min<std::size_t>(3, bytes.size() - i);
    std::uint32_t bits = 0;
    for (std::size_t j = 0; j < 3; ++j)
      bits = bits << 8 | (j < byteCount ? static_cast<unsigned char>(bytes[i + j]) : 0u);
    // n bytes fill n + 1 letters, and "=" fills the rest. The single byte 4D gives the bits
    // 4D0000, so the values 19 and 16, and thus "TQ==".
    for (std::size_t j = 0; j < 4; ++j) text += j <= byteCount ? BASE64_LETTERS[bits >> (18 - 6 * j) & 63] : '=';
  }
  return text;
}

std::string FromBase64(std::string_view text) {
  static const auto LETTER_VALUES = [] {
    std::array<std::int8_t, 256> values;
    values.fill(-1);
    for (std::size_t i = 0; i < BASE64_LETTERS.size(); ++i)
      values[static_cast<unsigned char>(BASE64_LETTERS[i])] = static_cast<std::int8_t>(i);
    return values;
  }();
  std::string bytes;
  bytes.reserve(text.size() / 4 * 3);
  std::uint32_t bits = 0;
  std::size_t letterCount = 0, paddingCount = 0;
  for (const char c : text) {
    if (c == ' ' || c == '\n' || c == '\r' || c == '\t') continue;
    const int letterValue = LETTER_VALUES[static_cast<unsigned char>(c)];
    if (c == '=')
      ++paddingCount;
    else if (letterValue < 0 || paddingCount > 0)
      throw std::invalid_argument("The text is not Base64.");
    // Padding adds six zero bits. Older groups are shifted out at the top and need no reset.
    bits = bits << 6 | static_cast<std::uint32_t>(std::max(letterValue, 0));
    if (++letterCount % 4 == 0)
      for (std::size_t i = 0; i < 3 - std::min<std::size_t>(paddingCount, 3); ++i)
        bytes += static_cast<char>(bits >> (16 - 8 * i));
  }
  if (letterCount % 4 != 0 || paddingCount > 2) throw std::invalid_argument("The text is not Base64.");
  return bytes;
}

std::u32string ToCodePoints(std::string_view text) {
  std::u32string codePoints;
  codePoints.reserve(text.size());
  for (std::size_t i = 0; i < text.size();) {
    const auto leadByte = static_cast<unsigned char>(text[i]);
    // The leading one bits of the first byte give the length of the sequence. 0 marks a byte that
    // cannot start one, such as a continuation byte.
    const std::size_t byteCount = leadByte < 0x80       ? 1
                                  : leadByte >> 5 == 6  ? 2
                                  : leadByte >> 4 == 14 ? 3
                                  : leadByte >> 3 == 30 ? 4
                                                        : 0;
    if (byteCount == 1) {
      codePoints += leadByte;
      ++i;
      continue;
    }
    // Keeps the data bits of the first byte: five, four or three for a length of two, three or
    // four. For C3 A9, the first byte gives 3, and 3 << 6 | 29 (hexadecimal) is E9, the letter é.
    char32_t codePoint = byteCount == 0 ? REPLACEMENT_CHARACTER : leadByte & (0xFF >> (byteCount + 1));
    std::size_t readByteCount = 1;
    // Stops before a byte that does not continue the sequence. If E2 82 is followed by "A", the
    // two bytes become one U+FFFD, and "A" is read normally.
    for (; readByteCount < byteCount && i + readByteCount < text.size() && (text[i + readByteCount] & 0xC0) == 0x80;
         ++readByteCount)
      codePoint = codePoint << 6 | (text[i + readByteCount] & 0x3F);
    // Rejects sequences that are longer than needed: C0 80 would decode to 0, but two bytes must
    // give at least 0x80.
    constexpr std::array<char32_t, 5> MIN_CODE_POINT_BY_LENGTH{0, 0, 0x80, 0x800, 0x10000};
    const bool isValid = byteCount != 0 && readByteCount == byteCount &&
                         codePoint >= MIN_CODE_POINT_BY_LENGTH[byteCount] && codePoint <= 0x10FFFF &&
                         !(codePoint >= 0xD800 && codePoint <= 0xDFFF);
    codePoints += isValid ? codePoint : REPLACEMENT_CHARACTER;
    i += readByteCount;
  }
  return codePoints;
}

// The limits are the ranges that fit into one, two or three bytes with 7, 11 or 16 data bits. E9
// needs two bytes: C0 | 3 and 80 | 29 give C3 A9.
std::string FromCodePoints(std::u32string_view codePoints) {
  std::string text;
  text.reserve(codePoints.size());
  for (const char32_t codePoint : codePoints) {
    if (codePoint < 0x80) {
      text += static_cast<char>(codePoint);
    } else if (codePoint < 0x800) {
      text += {static_cast<char>(0xC0 | codePoint >> 6), static_cast<char>(0x80 | (codePoint & 0x3F))};
    } else if (codePoint < 0x10000) {
      text += {static_cast<char>(0xE0 | codePoint >> 12), static_cast<char>(0x80 | (codePoint >> 6 & 0x3F)),
               static_cast<char>(0x80 | (codePoint & 0x3F))};
    } else {
      text += {static_cast<char>(0xF0 | codePoint >> 18), static_cast<char>(0x80 | (codePoint >> 12 & 0x3F)),
               static_cast<char>(0x80 | (codePoint >> 6 & 0x3F)), static_cast<char>(0x80 | (codePoint & 0x3F))};
    }
  }
  return text;
}

}  // namespace plom
