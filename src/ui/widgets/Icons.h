// Icons for buttons, drawn from lines because the fonts have no arrows or check marks. A drawing is a list of pieces,
// separated by commas, on a grid of 24 × 24 with y upwards:
//   "5 5 19 19"     a stroke through these points        "o 12 12 7"          a ring round a centre
//   "a 12 12 7 0 90"  an arc, in degrees from the right, counter-clockwise
//   ". 12 12 2"     a disc                               "f 4 4 20 4 12 18"   a filled shape
#pragma once

#include <string>
#include <string_view>

#include "Texture.h"

namespace plom {

inline constexpr std::string_view ICON_CLOSE = "6 6 18 18, 6 18 18 6";
inline constexpr std::string_view ICON_BACK = "15 5 8 12 15 19";
inline constexpr std::string_view ICON_FORWARD = "9 5 16 12 9 19";
inline constexpr std::string_view ICON_UP = "5 9 12 16 19 9";
inline constexpr std::string_view ICON_DOWN = "5 15 12 8 19 15";
inline constexpr std::string_view ICON_CHECK_MARK = "4 12 10 6 20 17";
inline constexpr std::string_view ICON_PLUS = "12 5 12 19, 5 12 19 12";
inline constexpr std::string_view ICON_MINUS = "5 12 19 12";
inline constexpr std::string_view ICON_MENU = "4 6 20 6, 4 12 20 12, 4 18 20 18";
inline constexpr std::string_view ICON_MORE = ". 12 5 2, . 12 12 2, . 12 19 2";
inline constexpr std::string_view ICON_SEARCH = "o 10 14 6, 14.5 9.5 20 4";
inline constexpr std::string_view ICON_DELETE =
    "4 18 20 18, 9 18 9 21 15 21 15 18, 6 18 7 3 17 3 18 18, 10 14 10 7, 14 14 14 7";
inline constexpr std::string_view ICON_EDIT = "4 4 5 9 16 20 20 16 9 5 4 4, 13 17 17 13";
inline constexpr std::string_view ICON_OPTIONS = "4 17 11 17, 17 17 20 17, o 14 17 2.5, 4 7 7 7, 13 7 20 7, o 10 7 2.5";
inline constexpr std::string_view ICON_LAYERS = "12 21 3 16 12 11 21 16 12 21, 3 11.5 12 6.5 21 11.5, 3 7 12 2 21 7";
inline constexpr std::string_view ICON_MAP = "3 19 9 21 15 19 21 21 21 5 15 3 9 5 3 3 3 19, 9 21 9 5, 15 19 15 3";
inline constexpr std::string_view ICON_MAP_PIN = "a 12 15 6 -25 205, 6.6 12.5 12 2.5 17.4 12.5, o 12 15 1.5";
inline constexpr std::string_view ICON_CAMERA = "3 6 3 18 8 18 9.5 20 14.5 20 16 18 21 18 21 6 3 6, o 12 12 3.5";
inline constexpr std::string_view ICON_MICROPHONE =
    "a 12 17 3 0 180, 15 17 15 12, a 12 12 3 180 360, 9 12 9 17, a 12 12 6.5 180 360, 12 5.5 12 2, 8 2 16 2";
inline constexpr std::string_view ICON_PLAY = "f 7 4 7 20 20 12";
inline constexpr std::string_view ICON_STOP = "f 6 6 6 18 18 18 18 6";
inline constexpr std::string_view ICON_TURN = "a 12 12 8 -30 250, 4.5 4 9.5 4.5 9 9.5";
inline constexpr std::string_view ICON_HEIGHT = "12 3 12 21, 8 7 12 3 16 7, 8 17 12 21 16 17";
inline constexpr std::string_view ICON_INFO = "o 12 12 9, 12 7 12 12.5, . 12 16.5 1.3";
inline constexpr std::string_view ICON_WARNING = "12 21 2.5 4 21.5 4 12 21, 12 15 12 10, . 12 7 1.2";

// Returns a white icon on a transparent background. The caller can tint the icon. Each drawing is rendered only once,
// and then cached. Throws std::invalid_argument if a piece of the drawing is invalid.
TexturePtr IconTexture(std::string_view drawing);

}  // namespace plom
