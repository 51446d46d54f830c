// Buttons with an icon and a caption below it: large tiles in a grid, and small buttons on a bar.
#pragma once

#include "Screens.h"

namespace plom {

inline constexpr Vector2 TILE_SIZE{104, 84};  // canvas units

// Adds an empty grid. AddTile() then adds the buttons to this grid.
SceneObject& AddTileGrid(SceneObject& parent, std::string name);
Button& AddTile(SceneObject& tiles, std::string name, std::string_view icon, std::string caption,
                Background background);

// Adds a white caption below the icon of a button with Background::Glass.
TextGraphic& AddCaptionBelowIcon(Button& iconButton, const char* term, float size = 12);
// Shows the localised text of a term, and updates the text when the user changes the language.
void ShowLocalisedText(TextGraphic& text, const char* term);

}  // namespace plom
