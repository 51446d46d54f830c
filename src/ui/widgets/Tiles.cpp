#include "Tiles.h"

#include "Localisation.h"

namespace plom {

SceneObject& AddTileGrid(SceneObject& parent, std::string name) {
  SceneObject& tiles = AddRectangle(parent, std::move(name));
  auto& grid = tiles.Add<GridLayout>();
  grid.CellSize = TILE_SIZE;
  grid.StretchesCells = true;
  grid.Spacing = Vector2(SCREEN_SPACING);
  grid.InnerPadding = {0, 0, SCREEN_SPACING, SCREEN_SPACING};
  return tiles;
}

Button& AddTile(SceneObject& tiles, std::string name, std::string_view icon, std::string caption,
                Background background) {
  constexpr float CAPTION_HEIGHT = 36;
  const bool isOnSheet = background == Background::Sheet;
  auto& tile = AddImage(tiles, std::move(name), isOnSheet ? FIELD_COLOUR : GLASS_FIELD_COLOUR);
  tile.SetSprite(RoundedSprite(CORNER_RADIUS));
  auto& iconImage = AddIcon(tile.Object(), "Icon", icon, isOnSheet ? ACCENT_COLOUR : WHITE);
  RectOf(iconImage.Object()).PlaceAtAnchor({0.5f, 1}, Vector2(ICON_SIZE + 4), {0, -SCREEN_SPACING});
  TextFormat format = FormatOf(TextRole::Note, background, TextAlignment::Centre);
  format.Size = 13;  // small enough for a long word in one line
  format.Tint = isOnSheet ? TEXT_COLOUR : WHITE;
  auto& captionText = AddText(tile.Object(), "Caption", std::move(caption), format);
  RectOf(captionText.Object()).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({-4, CAPTION_HEIGHT});
  RectOf(captionText.Object()).SetAnchoredPosition({0, 4});
  return tile.Object().Add<Button>();
}

TextGraphic& AddCaptionBelowIcon(Button& iconButton, const char* term, float size) {
  RectOf(*iconButton.Object().FindChild("Icon")).SetAnchoredPosition({0, 8});
  TextFormat format = FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre);
  format.Size = size;
  format.Tint = WHITE;
  format.Wrap = false;
  auto& label = AddText(iconButton.Object(), "Label", "", format);
  ShowLocalisedText(label, term);
  RectOf(label.Object())
      .SetAnchors({0, 0}, {1, 0})
      .SetPivot({0.5f, 0})
      .SetSizeDelta({0, 18})
      .SetAnchoredPosition({0, 3});
  return label;
}

void ShowLocalisedText(TextGraphic& text, const char* term) {
  const auto showText = [&text, term] { text.SetText(Localise(term)); };
  showText();
  LanguageChanged().AddListener(&text, showText);
}

}  // namespace plom
