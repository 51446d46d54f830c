// Large buttons with a picture and a caption, as many beside each other as there is room for.
#pragma once

#include "Screens.h"

namespace plom {

inline constexpr Vector2 TILE_SIZE{104, 84};  // canvas units

SceneObject& AddTiles(SceneObject& parent, std::string name);
Button& AddTile(SceneObject& tiles, std::string name, std::string_view icon, std::string caption, Ground ground);

}  // namespace plom
