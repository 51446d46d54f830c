// Macros that list the members of an enum or struct. With them, ToText() and Format() write enum values as names,
// and structs can be read from JSON and written to it.
//
//   enum class GnssMode { Internal, ExternalOnly = 2 };
//   PLOM_DESCRIBE_ENUM(GnssMode, Internal, ExternalOnly)
//
//   struct Tag { Guid Id; std::optional<double> Altitude; std::string Kind; };
//   PLOM_DESCRIBE(Tag, Id, Altitude, (Kind, "type"))        // the member Kind is called "type" in JSON
//   PLOM_DESCRIBE_DERIVED(PhotoTag, Tag, Url)               // the members of Tag, then Url
//
// Use the macros in namespace plom, directly after the type.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

#include "Text.h"

namespace plom {

template <class E>
struct EnumEntry {
  E Value;
  std::string_view Name;
};

// Returns the values and names of the members that PLOM_DESCRIBE_ENUM lists, in the same order.
template <class E>
requires std::is_enum_v<E>
constexpr auto EnumEntries() { return DescribeEnum(E{}); }

template <class E>
concept DescribedEnum = std::is_enum_v<E> && requires {
  DescribeEnum(E{});
};

// The name of the enum member, or the number if no member has this value.
template <DescribedEnum E>
std::string ToText(E value) {
  for (const auto& entry : EnumEntries<E>())
    if (entry.Value == value) return std::string(entry.Name);
  return std::to_string(static_cast<long long>(value));
}

template <DescribedEnum E>
std::optional<E> ParseEnum(std::string_view name, bool ignoreCase = false) {
  for (const auto& entry : EnumEntries<E>())
    if (entry.Name == name || (ignoreCase && EqualsIgnoreCase(entry.Name, name))) return entry.Value;
  return std::nullopt;
}

// Calls visit(name, pointer to member) for each member listed by PLOM_DESCRIBE, in order.
template <class T, class Visitor>
constexpr void VisitMembers(Visitor&& visit) {
  DescribeRecord(static_cast<T*>(nullptr), visit);
}

struct AnyMemberVisitor {
  template <class M>
  constexpr void operator()(std::string_view, M) const {}
};

template <class T>
concept DescribedRecord = std::is_class_v<T> && requires(const AnyMemberVisitor& v) {
  DescribeRecord(static_cast<T*>(nullptr), v);
};

}  // namespace plom

// PLOM_FOR_EACH(macro, type, a, b…) expands to macro(type, a) macro(type, b)…, with up to 342 arguments.
#define PLOM_PARENS ()
#define PLOM_EXPAND(...) PLOM_EXPAND4(PLOM_EXPAND4(PLOM_EXPAND4(PLOM_EXPAND4(__VA_ARGS__))))
#define PLOM_EXPAND4(...) PLOM_EXPAND3(PLOM_EXPAND3(PLOM_EXPAND3(PLOM_EXPAND3(__VA_ARGS__))))
#define PLOM_EXPAND3(...) PLOM_EXPAND2(PLOM_EXPAND2(PLOM_EXPAND2(PLOM_EXPAND2(__VA_ARGS__))))
#define PLOM_EXPAND2(...) PLOM_EXPAND1(PLOM_EXPAND1(PLOM_EXPAND1(PLOM_EXPAND1(__VA_ARGS__))))
#define PLOM_EXPAND1(...) __VA_ARGS__
#define PLOM_FOR_EACH(macro, type, ...) __VA_OPT__(PLOM_EXPAND(PLOM_FOR_EACH_STEP(macro, type, __VA_ARGS__)))
#define PLOM_FOR_EACH_STEP(macro, type, first, ...) \
  macro(type, first) __VA_OPT__(PLOM_FOR_EACH_AGAIN PLOM_PARENS(macro, type, __VA_ARGS__))
#define PLOM_FOR_EACH_AGAIN() PLOM_FOR_EACH_STEP

#define PLOM_ENUM_ENTRY(type, name) ::plom::EnumEntry<type>{type::name, #name},
#define PLOM_DESCRIBE_ENUM(type, ...)                                                                   \
  [[maybe_unused]] constexpr auto DescribeEnum(type) {                                                  \
    return std::to_array<::plom::EnumEntry<type>>({PLOM_FOR_EACH(PLOM_ENUM_ENTRY, type, __VA_ARGS__)}); \
  }

// A member is written as Name, or as (Name, "JSON name").
#define PLOM_MEMBER(type, member) PLOM_MEMBER_DISPATCH(type, member)
#define PLOM_MEMBER_DISPATCH(type, member) \
  PLOM_MEMBER_PICK(PLOM_IS_PAIR member, PLOM_MEMBER_RENAMED, PLOM_MEMBER_PLAIN)(type, member)
#define PLOM_IS_PAIR(...) ~, ~
#define PLOM_MEMBER_PICK(...) PLOM_MEMBER_PICK_(__VA_ARGS__, ~)
#define PLOM_MEMBER_PICK_(a, b, c, ...) PLOM_MEMBER_PICK__(a, b, c, __VA_ARGS__)
#define PLOM_MEMBER_PICK__(a, b, c, ...) c
#define PLOM_MEMBER_PLAIN(type, member) visit(std::string_view(#member), &type::member);
#define PLOM_MEMBER_RENAMED(type, pair) PLOM_MEMBER_RENAMED_(type, PLOM_UNPACK pair)
#define PLOM_UNPACK(...) __VA_ARGS__
#define PLOM_MEMBER_RENAMED_(...) PLOM_MEMBER_RENAMED__(__VA_ARGS__)
#define PLOM_MEMBER_RENAMED__(type, member, name) visit(std::string_view(name), &type::member);

#define PLOM_DESCRIBE(type, ...)                                           \
  template <class Visitor>                                                 \
  constexpr void DescribeRecord(type*, [[maybe_unused]] Visitor&& visit) { \
    PLOM_FOR_EACH(PLOM_MEMBER, type, __VA_ARGS__)                          \
  }
#define PLOM_DESCRIBE_DERIVED(type, base, ...)            \
  template <class Visitor>                                \
  constexpr void DescribeRecord(type*, Visitor&& visit) { \
    DescribeRecord(static_cast<base*>(nullptr), visit);   \
    PLOM_FOR_EACH(PLOM_MEMBER, type, __VA_ARGS__)         \
  }
