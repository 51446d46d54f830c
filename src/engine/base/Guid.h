// A 128-bit identifier, written as 36 lower-case characters with hyphens.
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace plom {

class Guid {
 public:
  constexpr Guid() = default;  // all zero

  static Guid New();
  static std::optional<Guid> Parse(std::string_view text);  // also without hyphens, in braces or in upper case

  bool IsEmpty() const { return *this == Guid(); }
  std::string Text() const;

  auto operator<=>(const Guid&) const = default;

 private:
  friend struct std::hash<Guid>;
  std::array<std::uint8_t, 16> _bytes{};
};

inline std::string ToText(const Guid& guid) { return guid.Text(); }

}  // namespace plom

template <>
struct std::hash<plom::Guid> {
  std::size_t operator()(const plom::Guid& guid) const noexcept;
};
