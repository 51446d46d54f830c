// Buttons with a picture and a caption below it: large ones, as many beside each other as there is room for, and those
// of a bar.
#pragma once

#include "Screens.h"

namespace plom {

inline constexpr Vector2 TILE_SIZE{104, 84};  // canvas units

SceneObject& AddTiles(SceneObject& parent, std::string name);
Button& AddTile(SceneObject& tiles, std::string name, std::string_view icon, std::string caption,
                Background background);

// On a bar of glass: names an icon button.
TextGraphic& AddNameBelow(Button& iconButton, const char* term, float size = 12);
// In the language that is chosen, for screens that outlive the choice.
void ShowTerm(TextGraphic& text, const char* term);

}  // namespace plom
