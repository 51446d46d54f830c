// A colour in gamma space. Each channel is 0 to 1.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace plom {

struct Colour {
  float R = 1;
  float G = 1;
  float B = 1;
  float A = 1;

  bool operator==(const Colour&) const = default;
  Colour WithAlpha(float alpha) const { return {R, G, B, alpha}; }
};

inline constexpr Colour WHITE{1, 1, 1, 1};
inline constexpr Colour BLACK{0, 0, 0, 1};
inline constexpr Colour TRANSPARENT{0, 0, 0, 0};

Colour Mix(Colour from, Colour to, float ratio);
// Parses "#RGB", "#RGBA", "#RRGGBB" and "#RRGGBBAA", with or without "#". Returns std::nullopt for other texts.
std::optional<Colour> ParseColour(std::string_view text);
std::string ToText(Colour colour);  // "#RRGGBBAA"

}  // namespace plom
