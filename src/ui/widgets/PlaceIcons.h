// Icons for positions. Each of these icons has the same meaning everywhere in the application.
#pragma once

#include <string_view>

namespace plom {

// For buttons with which the user moves and rotates the scene by hand.
inline constexpr std::string_view ICON_ADJUST_SCENE =
    "8 17 12 21 16 17, 8 7 12 3 16 7, 7 8 3 12 7 16, 17 8 21 12 17 16, . 12 12 2.5";
// The user's position.
inline constexpr std::string_view ICON_USER_POSITION =
    "o 12 12 6, . 12 12 2, 12 21 12 18, 12 6 12 3, 3 12 6 12, 18 12 21 12";
// The position that the GNSS receiver has measured. The icon shows an antenna.
inline constexpr std::string_view ICON_GNSS_POSITION =
    "12 3 12 13, . 12 14 2, a 12 14 5 -50 50, a 12 14 5 130 230, a 12 14 9 -45 45, a 12 14 9 135 225";

}  // namespace plom
