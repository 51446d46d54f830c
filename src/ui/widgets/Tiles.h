// Buttons with an icon and a caption below it: large tiles in a grid, and small buttons on a bar.
#pragma once

#include "Screens.h"

namespace plom {

inline constexpr Vector2 TILE_SIZE{104, 84};  // canvas units

SceneObject& AddTiles(SceneObject& parent, std::string name);
Button& AddTile(SceneObject& tiles, std::string name, std::string_view icon, std::string caption,
                Background background);

// Adds a white caption below the icon of a button with Background::Glass.
TextGraphic& AddCaptionBelow(Button& iconButton, const char* term, float size = 12);
// Shows a localised text, and updates it when the user changes the language.
void ShowLocalisedText(TextGraphic& text, const char* term);

}  // namespace plom
