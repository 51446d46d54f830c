// Icons for the types of records, such as areas and points.
#pragma once

#include "Icons.h"

namespace plom {

inline constexpr std::string_view ICON_AREA = "f 3 6 8 20 21 17 18 4";
inline constexpr std::string_view ICON_POINT = ". 12 12 8";
inline constexpr std::string_view ICON_LINE = "3 5 9 17 15 8 21 19";
inline constexpr std::string_view ICON_MODEL = "12 21 4 17 4 7 12 3 20 7 20 17 12 21, 4 17 12 13 20 17, 12 13 12 3";
inline constexpr std::string_view ICON_UNKNOWN = "a 12 16 4 -60 180, 14 12.5 12 10 12 8, . 12 4 1.3";
inline constexpr std::string_view ICON_OTHER = "o 12 12 8";

}  // namespace plom
