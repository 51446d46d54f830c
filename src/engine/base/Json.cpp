/*
 * Parses JSON text with simdjson, reads values from the parsed form, and writes JSON. A
 * JsonDocument keeps the parser that holds the parsed text; a JsonValue only points into that
 * parser's memory, so it must not outlive the document. Text that simdjson rejects is repaired
 * once and parsed again, so valid documents do not pay for the repair. Getters convert some kinds
 * and otherwise throw a JsonError, to which ReadMembers adds the member path. JsonWriter appends
 * to one text and keeps one flag for the next comma, so its calls must come in document order.
 */
#include "Json.h"

#include <simdjson.h>

#include <charconv>

namespace plom {
namespace {

constexpr std::string_view BYTE_ORDER_MARK = "\xEF\xBB\xBF";  // some editors write it at the start of a file
// Longer texts do not use the shared parser, because it keeps 14 times the memory of its longest text.
constexpr std::size_t MAX_SHARED_PARSER_BYTES = 1 << 15;

bool IsDigit(char c) { return c >= '0' && c <= '9'; }

// Returns the length of the number at the start of the text, and whether the number is valid but out of range: an
// integer that does not fit into 64 bits, or a decimal number that double cannot store.
std::pair<std::size_t, bool> ScanNumber(std::string_view text) {
  std::size_t position = 0;
  const auto skipDigits = [&] {
    const std::size_t start = position;
    while (position < text.size() && IsDigit(text[position])) ++position;
    return position - start;
  };
  const auto skipOneOf = [&](std::string_view characters) {
    return position < text.size() && characters.find(text[position]) != std::string_view::npos && ++position;
  };
  skipOneOf("-");
  const std::size_t firstDigitIndex = position;
  const std::size_t digitCount = skipDigits();
  // JSON forbids leading zeros: "0" is valid, "01" is not. Invalid numbers are never reported as
  // out of range, so RepairJson leaves them for the parser to reject.
  bool isValidNumber = digitCount == 1 || (digitCount > 1 && text[firstDigitIndex] != '0');
  const bool hasDecimals = skipOneOf(".");
  // skipDigits() stands first because it must advance the position even if the number is already
  // known to be invalid.
  if (hasDecimals) isValidNumber = skipDigits() > 0 && isValidNumber;
  const bool hasExponent = skipOneOf("eE");
  if (hasExponent) {
    skipOneOf("+-");
    isValidNumber = skipDigits() > 0 && isValidNumber;
  }
  const auto isOutOfIntegerRange = [&](auto integer) {
    return std::from_chars(text.data(), text.data() + position, integer).ec == std::errc::result_out_of_range;
  };
  // An integer is out of range only if neither 64-bit type can hold it: 9223372036854775808 still
  // fits the unsigned type, 18446744073709551616 fits none. For a negative number the signed check
  // decides alone, as from_chars reports a minus sign for an unsigned type as invalid, not as out
  // of range.
  const bool isInteger = !hasDecimals && !hasExponent;
  return {position, isValidNumber && (isInteger ? isOutOfIntegerRange(std::int64_t()) &&
                                                      (firstDigitIndex > 0 || isOutOfIntegerRange(std::uint64_t()))
                                                : !ParseDouble(text.substr(0, position)))};
}

// Returns the UTF-16 code unit if the text begins with an escape such as \u00e4, else std::nullopt.
std::optional<unsigned> ParseUnicodeEscape(std::string_view text) {
  constexpr std::size_t ESCAPE_LENGTH = 6;
  unsigned codeUnit = 0;
  if (text.size() < ESCAPE_LENGTH || !text.starts_with("\\u")) return {};
  const auto end = std::from_chars(text.data() + 2, text.data() + ESCAPE_LENGTH, codeUnit, 16).ptr;
  return end == text.data() + ESCAPE_LENGTH ? std::optional(codeUnit) : std::nullopt;
}

// Replaces invalid characters by U+FFFD, and turns numbers that are out of range into texts. Other errors remain.
std::string RepairJson(std::string_view invalidJson) {
  constexpr std::size_t ESCAPE_LENGTH = 6;
  // Makes the bytes valid UTF-8 first, so the loop below only has to deal with escapes and
  // numbers.
  const std::string utf8Json = FromCodePoints(ToCodePoints(invalidJson));
  const auto isHighSurrogate = [](std::optional<unsigned> codeUnit) {
    return codeUnit && *codeUnit >> 10 == 0xD800 >> 10;
  };
  const auto isLowSurrogate = [](std::optional<unsigned> codeUnit) {
    return codeUnit && *codeUnit >> 10 == 0xDC00 >> 10;
  };
  std::string repairedText;
  repairedText.reserve(utf8Json.size());
  bool isInString = false;
  for (std::size_t i = 0; i < utf8Json.size();) {
    const std::string_view restOfText = std::string_view(utf8Json).substr(i);
    std::size_t tokenLength = 1;
    if (isInString && utf8Json[i] == '\\') {
      const auto codeUnit = ParseUnicodeEscape(restOfText);
      // The order matters: substr() would throw if fewer than six characters were left, but a high
      // surrogate proves that they exist.
      const bool isSurrogatePair =
          isHighSurrogate(codeUnit) && isLowSurrogate(ParseUnicodeEscape(restOfText.substr(ESCAPE_LENGTH)));
      tokenLength = isSurrogatePair ? 2 * ESCAPE_LENGTH
                    : codeUnit      ? ESCAPE_LENGTH
                                    : std::min<std::size_t>(2, restOfText.size());
      // Half a pair encodes no character. Only its own six characters are consumed, so an escape
      // after it is examined separately.
      if (!isSurrogatePair && (isHighSurrogate(codeUnit) || isLowSurrogate(codeUnit))) {
        repairedText += "\\uFFFD";
        i += tokenLength;
        continue;
      }
    } else if (utf8Json[i] == '"') {
      isInString = !isInString;
    } else if (!isInString && (utf8Json[i] == '-' || IsDigit(utf8Json[i]))) {
      // The length is at least 1, as the text starts with a minus sign or a digit, so the loop
      // always advances.
      const auto [numberLength, isOutOfRange] = ScanNumber(restOfText);
      tokenLength = numberLength;
      if (isOutOfRange) {
        // As a text, the number keeps all its digits: AsText() returns them unchanged, whereas the
        // parser would reject the whole document.
        repairedText.append("\"").append(restOfText.substr(0, tokenLength)).append("\"");
        i += tokenLength;
        continue;
      }
    }
    repairedText += restOfText.substr(0, tokenLength);
    i += tokenLength;
  }
  return repairedText;
}

// Takes the type character of a simdjson tape entry. The default covers the three number tags: 'l'
// (signed), 'u' (unsigned) and 'd' (double).
std::string_view DescribeKind(char tag) {
  switch (tag) {
    case 'n': return "null";
    case 't':
    case 'f': return "a boolean";
    case '"': return "a text";
    case '[': return "a list";
    case '{': return "an object";
    default: return "a number";
  }
}

// Without a precision, to_chars writes the shortest digits that read back as the same value of
// this type. 32 characters suffice for 64-bit integers and doubles.
template <class Number>
std::string ShortestNumberText(Number value) {
  char digits[32];
  return {digits, std::to_chars(digits, digits + sizeof digits, value).ptr};
}

}  // namespace

// Builds the path from the inside out while the error passes through the enclosing readers. "Size"
// with the prefix "Window" becomes "Window.Size"; "[2]" with the prefix "Items" becomes
// "Items[2]", without a dot.
JsonError JsonError::WithPathPrefix(std::string_view memberOrIndex) const {
  const bool needsDot = !_memberPath.empty() && _memberPath.front() != '[';
  return JsonError(_problem, std::string(memberOrIndex) + (needsDot ? "." : "") + _memberPath);
}

// Owns or borrows the parser whose memory holds the result. A parser keeps only its latest result,
// so the shared one serves one document per thread at a time; a second document that is open
// meanwhile uses OwnParser.
struct JsonDocument::ParsedText {
  simdjson::dom::parser OwnParser;
  // May point into this same object, so a ParsedText must not be copied or moved. JsonDocument
  // therefore holds it by pointer.
  simdjson::dom::parser* UsedParser = &OwnParser;

  // hasPadding promises that simdjson may read beyond the end of the text. Removing the byte order
  // mark moves only the start, so the promise still holds afterwards.
  ParsedText(std::string_view text, bool hasPadding) {
    if (text.starts_with(BYTE_ORDER_MARK)) text.remove_prefix(BYTE_ORDER_MARK.size());
    thread_local simdjson::dom::parser sharedParser;
    thread_local bool isSharedParserInUse = false;
    if (text.size() <= MAX_SHARED_PARSER_BYTES && !isSharedParserInUse) {
      UsedParser = &sharedParser;
      SharedParserInUseFlag = &isSharedParserInUse;
      isSharedParserInUse = true;
    }
    // The last argument lets the parser copy the text into a padded buffer; with enough padding,
    // the copy is avoided.
    auto error = UsedParser->parse(text.data(), text.size(), !hasPadding).error();
    // Repairing cannot help if the text is empty, memory is short or the text is too large. The
    // repaired text may be temporary, because the parser stores strings and numbers in its own
    // buffers.
    if (error != simdjson::SUCCESS && error != simdjson::EMPTY && error != simdjson::MEMALLOC &&
        error != simdjson::CAPACITY)
      error = UsedParser->parse(RepairJson(text)).error();
    if (error != simdjson::SUCCESS) {
      // The destructor does not run when the constructor throws, so the shared parser must be
      // released here, or this thread could not use it again.
      if (SharedParserInUseFlag) *SharedParserInUseFlag = false;
      if (error == simdjson::EMPTY) throw JsonError("The text is empty, not JSON.");
      throw JsonError(std::string("The text is not JSON: ") + simdjson::error_message(error));
    }
  }
  ~ParsedText() {
    if (SharedParserInUseFlag) *SharedParserInUseFlag = false;
  }
  bool* SharedParserInUseFlag = nullptr;  // null if OwnParser is used
};

// The unused capacity of the string serves as the padding. A string_view says nothing about the
// memory behind it, so the other constructor passes false.
JsonDocument::JsonDocument(const std::string& text)
    : _parsedText(std::make_unique<ParsedText>(text, text.capacity() - text.size() >= simdjson::SIMDJSON_PADDING)) {}
JsonDocument::JsonDocument(std::string_view text) : _parsedText(std::make_unique<ParsedText>(text, false)) {}
JsonDocument::~JsonDocument() = default;

// Entry 0 of the tape is simdjson's root marker; the first value follows at index 1.
JsonValue JsonDocument::Root() const {
  const auto& document = _parsedText->UsedParser->doc;
  return {document.tape.get(), document.tape.get() + 1, document.string_buf.get()};
}

JsonKind JsonValue::Kind() const {
  switch (Tag()) {
    case 'n': return JsonKind::Null;
    case 't':
    case 'f': return JsonKind::Boolean;
    case '"': return JsonKind::Text;
    case '[': return JsonKind::Array;
    case '{': return JsonKind::Object;
    default: return JsonKind::Number;
  }
}

// The error has no path yet, as a value does not know its own name.
void JsonValue::ThrowExpected(const char* expected) const {
  throw JsonError(std::string("expected ") + expected + ", found " + std::string(DescribeKind(Tag())) + ".");
}

// Also accepts texts such as "TRUE", but no numbers: 1 and 0 throw.
bool JsonValue::AsBoolean() const {
  if (Tag() == 't') return true;
  if (Tag() == 'f') return false;
  if (Tag() == '"') {
    if (EqualsIgnoreCase(AsRawText(), "true")) return true;
    if (EqualsIgnoreCase(AsRawText(), "false")) return false;
  }
  ThrowExpected("true or false");
}

// A decimal number counts if it has no fraction, so 3.0 and 1e3 are integers and 2.5 is not. Tag
// 'u' gives false, as simdjson uses it only for integers above the signed 64-bit range.
bool JsonValue::IsInteger() const {
  if (Tag() != 'd') return Tag() == 'l';
  constexpr double MAX_EXACT_INTEGER = 9007199254740992;  // double stores all integers up to this one exactly
  return std::abs(AsDouble()) <= MAX_EXACT_INTEGER && AsDouble() == std::trunc(AsDouble());
}

std::int64_t JsonValue::AsInteger() const {
  // The tape stores a number in two entries: the tag, then the 64 bits of the value.
  if (Tag() == 'l') return static_cast<std::int64_t>(_tapePosition[1]);
  if (IsInteger()) return static_cast<std::int64_t>(AsDouble());
  if (Tag() == '"')
    if (const auto number = ParseInteger(AsRawText())) return *number;
  ThrowExpected("a whole number");
}

double JsonValue::AsDouble() const {
  switch (Tag()) {
    case 'd': {
      double number;
      std::memcpy(&number, _tapePosition + 1, sizeof number);
      return number;
    }
    case 'l': return static_cast<double>(static_cast<std::int64_t>(_tapePosition[1]));
    case 'u': return static_cast<double>(_tapePosition[1]);
    case '"':
      // A text that is no number falls through to the error.
      if (const auto number = ParseDouble(AsRawText())) return *number;
      [[fallthrough]];
    default: ThrowExpected("a number");
  }
}

// The entry's payload is an offset into the text buffer, where a 32-bit length precedes the
// characters. Texts may thus contain null characters. The offset need not be aligned, hence
// memcpy. The returned view points into the document.
std::string_view JsonValue::AsRawText() const {
  ThrowUnlessTag('"', "a text");
  const std::uint8_t* text = _textBuffer + (*_tapePosition & PAYLOAD_MASK);
  std::uint32_t length;
  std::memcpy(&length, text, sizeof length);
  return {reinterpret_cast<const char*>(text + sizeof length), length};
}

// Booleans become "True" and "False", unlike in JSON; AsBoolean() reads both back. Null, lists and
// objects throw.
std::string JsonValue::AsText() const {
  switch (Tag()) {
    case '"': return std::string(AsRawText());
    case 'l': return std::to_string(static_cast<std::int64_t>(_tapePosition[1]));
    case 'u': return std::to_string(_tapePosition[1]);
    case 'd': return ShortestNumberText(AsDouble());
    case 't': return "True";
    case 'f': return "False";
    default: ThrowExpected("a text");
  }
}

// Rebuilds the text from the values, so blanks are lost and the spelling of numbers may change,
// such as 3.0 to 3.
std::string JsonValue::JsonText() const { return ToJson(As<JsonNode>()); }

// Looks at all members, so the last of several with the same name wins: {"a":1,"a":2} gives 2.
// Case matters here, unlike in ReadMembers.
std::optional<JsonValue> JsonValue::Member(std::string_view name) const {
  std::optional<JsonValue> foundMember;
  ForEachMember([&](std::string_view memberName, const JsonValue& value) {
    if (memberName == name) foundMember = value;
  });
  return foundMember;
}

JsonValue JsonValue::RequiredMember(std::string_view name) const {
  if (const auto member = Member(name)) return *member;
  throw JsonError("the member \"" + std::string(name) + "\" is missing.");
}

// For lists and objects only: simdjson keeps the count in bits 32 to 55 of the first entry. It
// stops at 16777215, so longer lists report that number.
std::size_t JsonValue::Count() const { return *_tapePosition >> 32 & 0xFFFFFF; }

// In {"a":1,"b":2}, the bracket and each name set the flag, so no comma follows them. Writing the
// 1 clears it, so the name "b" gets a comma.
void JsonWriter::AddCommaIfNeeded() {
  if (!_skipsNextComma) _text += ',';
  _skipsNextComma = false;
}

// Adds the text unchecked, so it must be one complete JSON value.
void JsonWriter::Raw(std::string_view json) {
  AddCommaIfNeeded();
  _text += json;
}

// JSON cannot express infinity or NaN, so they become null.
void JsonWriter::Value(double value) { Raw(std::isfinite(value) ? ShortestNumberText(value) : "null"); }
// Not converted to double, because 0.1f would then be written as 0.10000000149011612 instead of
// 0.1.
void JsonWriter::Value(float value) { Raw(std::isfinite(value) ? ShortestNumberText(value) : "null"); }
void JsonWriter::Value(std::int64_t value) { Raw(ShortestNumberText(value)); }
void JsonWriter::Value(std::uint64_t value) { Raw(ShortestNumberText(value)); }

void JsonWriter::Value(std::string_view value) {
  AddCommaIfNeeded();
  AddQuotedText(value);
}

void JsonWriter::Name(std::string_view name) {
  AddCommaIfNeeded();
  AddQuotedText(name);
  _text += ':';
  _skipsNextComma = true;
}

void JsonWriter::OpenBracket(char bracket) {
  AddCommaIfNeeded();
  _text += bracket;
  _skipsNextComma = true;
}

void JsonWriter::CloseBracket(char bracket) {
  _text += bracket;
  // Needed after an empty list or object, where the flag of the opening bracket is still set.
  // Without it, [[],1] would lose its comma.
  _skipsNextComma = false;
}

void JsonWriter::AddQuotedText(std::string_view text) {
  // Replaces invalid UTF-8, such as a character that was cut in half, because it would make the document unreadable.
  if (!simdjson::validate_utf8(text.data(), text.size())) return AddQuotedText(FromCodePoints(ToCodePoints(text)));
  _text += '"';
  // Characters that need no escape are copied in runs; this is where the current run starts.
  std::size_t firstUncopiedIndex = 0;
  // Without the cast, bytes from 0x80 on would be negative where char is signed, and UTF-8
  // characters would be escaped as control characters.
  const auto needsNoEscape = [](char c) { return c != '"' && c != '\\' && static_cast<unsigned char>(c) >= ' '; };
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (needsNoEscape(c)) continue;
    _text += text.substr(firstUncopiedIndex, i - firstUncopiedIndex);
    firstUncopiedIndex = i + 1;
    switch (c) {
      case '"': _text += "\\\""; break;
      case '\\': _text += "\\\\"; break;
      case '\n': _text += "\\n"; break;
      case '\r': _text += "\\r"; break;
      case '\t': _text += "\\t"; break;
      // Only control characters below 0x20 get here, so the cast cannot give a negative number.
      default: _text += Format("\\u{0:x4}", static_cast<int>(c));
    }
  }
  _text += text.substr(firstUncopiedIndex);
  _text += '"';
}

JsonNode JsonConverter<JsonNode>::Read(const JsonValue& value) {
  switch (value.Kind()) {
    case JsonKind::Null: return {nullptr};
    case JsonKind::Boolean: return {value.AsBoolean()};
    case JsonKind::Text: return {std::string(value.AsRawText())};
    // Whole numbers such as 3.0 become integers. An integer above the signed 64-bit range becomes
    // a double, which may round it.
    case JsonKind::Number: return value.IsInteger() ? JsonNode{value.AsInteger()} : JsonNode{value.AsDouble()};
    case JsonKind::Array: {
      JsonNode::Array elements;
      value.ForEachElement([&](const JsonValue& element) { elements.push_back(Read(element)); });
      return {std::move(elements)};
    }
    case JsonKind::Object: {
      JsonNode::Object members;
      value.ForEachMember(
          [&](std::string_view name, const JsonValue& member) { members.emplace_back(name, Read(member)); });
      return {std::move(members)};
    }
  }
  return {nullptr};
}

void JsonConverter<JsonNode>::Write(JsonWriter& writer, const JsonNode& node) {
  std::visit(
      [&](const auto& value) {
        using T = std::decay_t<decltype(value)>;
        if constexpr (std::is_same_v<T, std::nullptr_t>)
          writer.Null();
        else
          WriteJson(writer, value);
      },
      node.Value);
}

namespace json {

// Goes through the members of the JSON object, not of the record: a field without a JSON member
// keeps its value, and unknown members are ignored. The record must be of the type that the
// offsets in the table belong to.
void ReadMembers(const JsonValue& object, const std::vector<MemberEntry>& members, void* record) {
  const std::size_t memberCount = members.size();
  std::size_t searchStartIndex = 0;  // after the last found member, as JSON usually has the members in the same order
  object.ForEachMember([&](std::string_view name, const JsonValue& value) {
    const auto findMemberIndex = [&](auto matches) {
      for (std::size_t i = 0; i < memberCount; ++i) {
        // Wraps around at the end of the table: with 5 members and a start at 3, the order is 3,
        // 4, 0, 1, 2.
        const std::size_t index =
            searchStartIndex + i < memberCount ? searchStartIndex + i : searchStartIndex + i - memberCount;
        if (members[index].Name.size() == name.size() && matches(members[index].Name, name)) return index;
      }
      return memberCount;
    };
    std::size_t memberIndex = findMemberIndex([](std::string_view a, std::string_view b) { return a == b; });
    // Ignores case only if no name matches exactly, so members that differ only in case stay
    // distinct.
    if (memberIndex == memberCount) memberIndex = findMemberIndex(EqualsIgnoreCase);
    if (memberIndex == memberCount) return;
    const MemberEntry& member = members[memberIndex];
    try {
      member.Read(value, static_cast<char*>(record) + member.Offset);
    } catch (const JsonError& error) {
      throw error.WithPathPrefix(member.Name);
    }
    searchStartIndex = memberIndex + 1 == memberCount ? 0 : memberIndex + 1;
  });
}

// Writes every member in the order of the table, which is also the order that ReadMembers finds
// fastest.
void WriteMembers(JsonWriter& writer, const std::vector<MemberEntry>& members, const void* record) {
  writer.BeginObject();
  for (const MemberEntry& member : members) {
    writer.Name(member.Name);
    member.Write(writer, static_cast<const char*>(record) + member.Offset);
  }
  writer.EndObject();
}

// A text is first looked up as a name. If it is unknown, AsInteger() still accepts a numeric text
// such as "3" and throws for others. Whether the number belongs to an enumerator is not checked
// here.
std::int64_t ReadEnumNumber(const JsonValue& value, bool isDescribed,
                            std::optional<std::int64_t> (*parseName)(std::string_view)) {
  if (value.Kind() == JsonKind::Text && isDescribed)
    if (const auto number = parseName(value.AsRawText())) return *number;
  return value.AsInteger();
}

}  // namespace json

}  // namespace plom
