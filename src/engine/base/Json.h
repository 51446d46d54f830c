// Reads JSON into structs and writes structs as JSON. The structs are described by the macros of Describe.h.
//
//   auto company = FromJson<CompanyViewModel>(response);
//   std::string body = ToJson(request);
//
// Reading:
// - The case of member names is ignored. Unknown members are skipped, and missing members keep their initial value.
// - Null clears texts, lists, maps, pointers and std::optional, resets structs to their initial values, and leaves a
//   time unchanged. For numbers, booleans, enums and Guids, null is an error.
// - An empty text clears an std::optional, except an std::optional<std::string>.
// - Enums are read from numbers, also from numbers without a name. With PLOM_DESCRIBE_ENUM, names are allowed, too.
//
// Writing gives numbers in their shortest form, infinite numbers and NaN as null, enums as numbers, and empty pointers
// and std::optional as null.
#pragma once

#include <cstring>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <variant>
#include <vector>

#include "Describe.h"

namespace plom {

// Thrown for invalid JSON and for wrong values. Example: "Path[1].Latitude: expected a number, found a text."
class JsonError : public std::runtime_error {
 public:
  explicit JsonError(std::string problem, std::string memberPath = {})
      : std::runtime_error(memberPath.empty() ? problem : memberPath + ": " + problem),
        _problem(std::move(problem)),
        _memberPath(std::move(memberPath)) {}
  // Returns a copy with a member's name or an index such as "[3]" before the path.
  JsonError WithPathPrefix(std::string_view memberOrIndex) const;

 private:
  std::string _problem;
  std::string _memberPath;
};

// A map with text keys that keeps the order of the document.
template <class V>
using JsonMap = std::vector<std::pair<std::string, V>>;

// Returns the value of this key, or null if the map does not contain the key.
template <class V>
const V* FindByKey(const JsonMap<V>& map, std::string_view key) {
  for (const auto& [name, value] : map)
    if (name == key) return &value;
  return nullptr;
}

enum class JsonKind { Null, Boolean, Number, Text, Array, Object };

// A value in a JsonDocument. It points into the document, and is only valid as long as the document exists.
class JsonValue {
 public:
  JsonKind Kind() const;
  bool IsNull() const { return Tag() == 'n'; }
  bool IsInteger() const;  // true for a number that AsInteger() returns exactly

  // AsBoolean() to AsText() convert the value if possible: the text "12.5" to a number, the number 3 to a text.
  // Otherwise they throw a JsonError.
  bool AsBoolean() const;
  std::int64_t AsInteger() const;
  double AsDouble() const;
  std::string AsText() const;
  std::string_view AsRawText() const;  // throws a JsonError if the value is no text
  std::string JsonText() const;        // the value as compact JSON

  template <class T>
  T As() const;

  // Returns the object's member with exactly this name, or std::nullopt.
  std::optional<JsonValue> Member(std::string_view name) const;
  // Like Member(), but throws a JsonError if the member is missing.
  JsonValue RequiredMember(std::string_view name) const;

  // Calls visit(value) for each element of an array, visit(name, value) for each member of an object.
  template <class Visit>
  void ForEachElement(Visit&& visit) const {
    ThrowUnlessTag('[', "a list");
    for (JsonValue element = FirstChild(); element._tapePosition < ChildrenEnd(); element = element.NextValue())
      visit(element);
  }
  template <class Visit>
  void ForEachMember(Visit&& visit) const {
    ThrowUnlessTag('{', "an object");
    for (JsonValue name = FirstChild(); name._tapePosition < ChildrenEnd();) {
      const JsonValue value = name.NextValue();
      visit(name.AsRawText(), value);
      name = value.NextValue();
    }
  }
  std::size_t Count() const;  // number of elements or members; stops counting at 16 million

 private:
  friend class JsonDocument;
  JsonValue(const std::uint64_t* tape, const std::uint64_t* tapePosition, const std::uint8_t* textBuffer)
      : _tape(tape), _tapePosition(tapePosition), _textBuffer(textBuffer) {}

  // The parser stores a document as a "tape" of 64-bit words. The first word of each value has a letter for the value's
  // type in its highest byte.
  static constexpr int TAG_SHIFT = 56;
  static constexpr std::uint64_t PAYLOAD_MASK = 0x00FFFFFFFFFFFFFF;
  char Tag() const { return static_cast<char>(*_tapePosition >> TAG_SHIFT); }
  JsonValue FirstChild() const { return {_tape, _tapePosition + 1, _textBuffer}; }
  const std::uint64_t* ChildrenEnd() const { return _tape + static_cast<std::uint32_t>(*_tapePosition) - 1; }
  JsonValue NextValue() const {
    switch (Tag()) {
      case '{':
      case '[': return {_tape, _tape + static_cast<std::uint32_t>(*_tapePosition), _textBuffer};
      case 'l':
      case 'u':
      case 'd': return {_tape, _tapePosition + 2, _textBuffer};
      default: return {_tape, _tapePosition + 1, _textBuffer};
    }
  }
  void ThrowUnlessTag(char tag, const char* expected) const {
    if (Tag() != tag) ThrowExpected(expected);
  }
  [[noreturn]] void ThrowExpected(const char* expected) const;

  const std::uint64_t* _tape;
  const std::uint64_t* _tapePosition;
  const std::uint8_t* _textBuffer;
};

// A parsed JSON text. JsonValues point into it.
class JsonDocument {
 public:
  // Copies the text, except if it is a std::string with enough spare capacity for the parser.
  explicit JsonDocument(const std::string& text);
  explicit JsonDocument(std::string_view text);
  ~JsonDocument();

  JsonValue Root() const;

 private:
  struct ParsedText;
  std::unique_ptr<ParsedText> _parsedText;
};

// Appends JSON values to a text. Adds the commas between them.
class JsonWriter {
 public:
  explicit JsonWriter(std::string& text) : _text(text) {}

  void Null() { Raw("null"); }
  void Value(bool value) { Raw(value ? "true" : "false"); }
  void Value(double value);
  void Value(float value);
  void Value(std::int64_t value);
  void Value(std::uint64_t value);
  void Value(std::string_view value);
  void Raw(std::string_view json);  // appends a complete JSON value as it is

  void Name(std::string_view name);  // starts a member: write its value next
  void BeginObject() { OpenBracket('{'); }
  void EndObject() { CloseBracket('}'); }
  void BeginArray() { OpenBracket('['); }
  void EndArray() { CloseBracket(']'); }

 private:
  void AddCommaIfNeeded();
  void OpenBracket(char bracket);
  void CloseBracket(char bracket);
  void AddQuotedText(std::string_view text);

  std::string& _text;
  bool _skipsNextComma = true;
};

// Specialise this template for types that have their own JSON format, with these functions:
//   static T Read(const JsonValue& value);
//   static void Write(JsonWriter& writer, const T& value);
template <class T>
struct JsonConverter;

// A JSON value of any type. It owns its data, unlike JsonValue, which points into a JsonDocument.
struct JsonNode {
  using Array = std::vector<JsonNode>;
  using Object = JsonMap<JsonNode>;
  std::variant<std::nullptr_t, bool, std::int64_t, double, std::string, Array, Object> Value;

  bool IsNull() const { return std::holds_alternative<std::nullptr_t>(Value); }
  bool operator==(const JsonNode&) const = default;
};

template <class T>
void ReadJson(const JsonValue& value, T& target);
template <class T>
void WriteJson(JsonWriter& writer, const T& value);

namespace json {

template <class T>
concept HasConverter = requires(const JsonValue& value) {
  JsonConverter<T>::Read(value);
};

template <class T, template <class...> class Template>
inline constexpr bool IsInstanceOf = false;
template <template <class...> class Template, class... Arguments>
inline constexpr bool IsInstanceOf<Template<Arguments...>, Template> = true;

template <class T>
inline constexpr bool IsTextMap = false;
template <class V>
inline constexpr bool IsTextMap<JsonMap<V>> = true;
template <class V, class... Rest>
inline constexpr bool IsTextMap<std::map<std::string, V, Rest...>> = true;
template <class V, class... Rest>
inline constexpr bool IsTextMap<std::unordered_map<std::string, V, Rest...>> = true;

// An entry in the table of a struct's members. MembersOf() builds this table when it is first called for the struct.
struct MemberEntry {
  std::string_view Name;
  std::size_t Offset;
  void (*Read)(const JsonValue& value, void* member);
  void (*Write)(JsonWriter& writer, const void* member);
};

template <class M>
void ReadMember(const JsonValue& value, void* member) {
  ReadJson(value, *static_cast<M*>(member));
}
template <class M>
void WriteMember(JsonWriter& writer, const void* member) {
  WriteJson(writer, *static_cast<const M*>(member));
}

template <class T>
const std::vector<MemberEntry>& MembersOf() {
  static const auto members = [] {
    std::vector<MemberEntry> entries;
    const auto sampleRecord = std::make_unique<T>();
    VisitMembers<T>([&](std::string_view name, auto member) {
      auto& memberOfSample = (*sampleRecord).*member;
      const auto offset =
          reinterpret_cast<const char*>(&memberOfSample) - reinterpret_cast<const char*>(sampleRecord.get());
      using M = std::remove_reference_t<decltype(memberOfSample)>;
      entries.push_back({name, static_cast<std::size_t>(offset), &ReadMember<M>, &WriteMember<M>});
    });
    return entries;
  }();
  return members;
}

// Copies the values of the JSON object to the members of the struct with the same names.
void ReadMembers(const JsonValue& object, const std::vector<MemberEntry>& members, void* record);
void WriteMembers(JsonWriter& writer, const std::vector<MemberEntry>& members, const void* record);

std::int64_t ReadEnumNumber(const JsonValue& value, bool isDescribed,
                            std::optional<std::int64_t> (*parseName)(std::string_view));
template <class T>
void ThrowIfOutOfRange(std::int64_t number) {
  if (!std::in_range<T>(number)) throw JsonError("the number " + std::to_string(number) + " is out of range.");
}

}  // namespace json

template <class T>
void ReadJson(const JsonValue& value, T& target) {
  using namespace json;
  if constexpr (HasConverter<T>) {
    target = JsonConverter<T>::Read(value);
  } else if constexpr (std::is_same_v<T, bool>) {
    target = value.AsBoolean();
  } else if constexpr (std::is_floating_point_v<T>) {
    target = static_cast<T>(value.AsDouble());
  } else if constexpr (std::is_integral_v<T>) {
    const std::int64_t number = value.AsInteger();
    ThrowIfOutOfRange<T>(number);
    target = static_cast<T>(number);
  } else if constexpr (std::is_enum_v<T>) {
    std::int64_t number;
    if constexpr (DescribedEnum<T>)
      number = ReadEnumNumber(value, true, [](std::string_view name) -> std::optional<std::int64_t> {
        const auto enumValue = ParseEnum<T>(name, true);
        return enumValue ? std::optional(static_cast<std::int64_t>(*enumValue)) : std::nullopt;
      });
    else
      number = ReadEnumNumber(value, false, nullptr);
    ThrowIfOutOfRange<std::underlying_type_t<T>>(number);
    target = static_cast<T>(number);
  } else if constexpr (std::is_same_v<T, std::string>) {
    if (value.IsNull())
      target.clear();
    else
      target = value.AsText();
  } else if constexpr (std::is_same_v<T, Guid>) {
    const auto guid = value.Kind() == JsonKind::Text ? Guid::Parse(value.AsRawText()) : std::nullopt;
    if (!guid) throw JsonError("expected an identifier of 36 characters.");
    target = *guid;
  } else if constexpr (std::is_same_v<T, UtcTime>) {
    if (value.IsNull()) return;
    const auto time = value.Kind() == JsonKind::Text ? ParseIsoTime(value.AsRawText()) : std::nullopt;
    if (!time) throw JsonError("expected a date.");
    target = *time;
  } else if constexpr (IsInstanceOf<T, std::optional>) {
    using Inner = typename T::value_type;
    const bool shouldClear = value.IsNull() || (!std::is_same_v<Inner, std::string> && value.Kind() == JsonKind::Text &&
                                                value.AsRawText().empty());
    if (shouldClear)
      target.reset();
    else
      ReadJson(value, target.emplace());
  } else if constexpr (IsInstanceOf<T, std::shared_ptr> || IsInstanceOf<T, std::unique_ptr>) {
    if (value.IsNull()) {
      target = nullptr;
    } else {
      auto record = std::make_unique<std::remove_const_t<typename T::element_type>>();
      ReadJson(value, *record);
      target = std::move(record);
    }
  } else if constexpr (IsTextMap<T>) {
    target.clear();
    if (value.IsNull()) return;
    value.ForEachMember([&](std::string_view name, const JsonValue& member) {
      try {
        if constexpr (IsInstanceOf<T, std::vector>)
          ReadJson(member, target.emplace_back(std::string(name), typename T::value_type::second_type()).second);
        else
          ReadJson(member, target[std::string(name)]);
      } catch (const JsonError& error) {
        throw error.WithPathPrefix(name);
      }
    });
  } else if constexpr (IsInstanceOf<T, std::vector>) {
    target.clear();
    if (value.IsNull()) return;
    if (value.Kind() == JsonKind::Array) target.reserve(value.Count());
    value.ForEachElement([&](const JsonValue& element) {
      try {
        if constexpr (std::is_same_v<T, std::vector<bool>>)
          target.push_back(element.AsBoolean());
        else
          ReadJson(element, target.emplace_back());
      } catch (const JsonError& error) {
        throw error.WithPathPrefix("[" + std::to_string(target.size() - 1) + "]");
      }
    });
  } else {
    static_assert(DescribedRecord<T>, "The type needs PLOM_DESCRIBE or a JsonConverter.");
    if (value.IsNull())
      target = T();
    else
      ReadMembers(value, MembersOf<T>(), &target);
  }
}

template <class T>
void WriteJson(JsonWriter& writer, const T& value) {
  using namespace json;
  if constexpr (HasConverter<T>) {
    JsonConverter<T>::Write(writer, value);
  } else if constexpr (std::is_same_v<T, bool> || std::is_same_v<T, float> || std::is_same_v<T, double>) {
    writer.Value(value);
  } else if constexpr (std::is_enum_v<T>) {
    writer.Value(static_cast<std::int64_t>(value));
  } else if constexpr (std::is_integral_v<T>) {
    writer.Value(static_cast<std::conditional_t<std::is_signed_v<T>, std::int64_t, std::uint64_t>>(value));
  } else if constexpr (std::is_convertible_v<const T&, std::string_view>) {
    writer.Value(std::string_view(value));
  } else if constexpr (std::is_same_v<T, Guid>) {
    writer.Value(std::string_view(value.Text()));
  } else if constexpr (std::is_same_v<T, UtcTime>) {
    writer.Value(std::string_view(FormatIsoTime(value)));
  } else if constexpr (IsInstanceOf<T, std::optional> || IsInstanceOf<T, std::shared_ptr> ||
                       IsInstanceOf<T, std::unique_ptr>) {
    if (value)
      WriteJson(writer, *value);
    else
      writer.Null();
  } else if constexpr (IsTextMap<T>) {
    writer.BeginObject();
    for (const auto& [name, member] : value) {
      writer.Name(name);
      WriteJson(writer, member);
    }
    writer.EndObject();
  } else if constexpr (IsInstanceOf<T, std::vector>) {
    writer.BeginArray();
    for (const auto& element : value) WriteJson(writer, element);
    writer.EndArray();
  } else {
    static_assert(DescribedRecord<T>, "The type needs PLOM_DESCRIBE or a JsonConverter.");
    WriteMembers(writer, MembersOf<T>(), &value);
  }
}

template <>
struct JsonConverter<JsonNode> {
  static JsonNode Read(const JsonValue& value);
  static void Write(JsonWriter& writer, const JsonNode& node);
};

template <class T>
T JsonValue::As() const {
  T target{};
  ReadJson(*this, target);
  return target;
}

template <class T>
T FromJson(const std::string& text) {
  return JsonDocument(text).Root().As<T>();
}
template <class T>
T FromJson(std::string_view text) {
  return JsonDocument(text).Root().As<T>();
}
template <class T>
T FromJson(const char* text) {
  return FromJson<T>(std::string_view(text));
}

template <class T>
std::string ToJson(const T& value) {
  std::string text;
  JsonWriter writer(text);
  WriteJson(writer, value);
  return text;
}

}  // namespace plom
