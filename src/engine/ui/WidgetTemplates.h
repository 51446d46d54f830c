// Functions that create the basic widgets with their default look. Callers may change this look.
#pragma once

#include <string>
#include <vector>

#include "Button.h"
#include "Dropdown.h"
#include "Graphics2d.h"
#include "InputField.h"
#include "ScrollView.h"
#include "Slider.h"
#include "Toggle.h"

namespace plom {

inline constexpr Colour TEXT_COLOUR{0.13f, 0.16f, 0.2f, 1};
inline constexpr Colour HINT_COLOUR{0.35f, 0.4f, 0.46f, 1};
inline constexpr Colour FIELD_COLOUR{0.91f, 0.93f, 0.95f, 1};
inline constexpr Colour SELECTED_COLOUR{0.82f, 0.89f, 0.97f, 1};
inline constexpr Colour ACCENT_COLOUR{0.1f, 0.42f, 0.72f, 1};
inline constexpr float WIDGET_TEXT_SIZE = 18;
inline constexpr float TOUCH_TARGET_SIZE = 57;  // minimum for fingers in gloves: 9 mm, as a unit is 1/160 inch

// A white rounded rectangle and a white disc, which can be tinted. The corners stay round when the rectangle is
// stretched.
Sprite RoundedSprite(float radius = 8);
Sprite DiscSprite();

SceneObject& AddRectangle(SceneObject& parent, std::string name);
ImageGraphic& AddImage(SceneObject& parent, std::string name, Colour tint = WHITE, TexturePtr texture = nullptr);
TextGraphic& AddText(SceneObject& parent, std::string name, std::string text,
                     TextFormat format = {.Size = WIDGET_TEXT_SIZE, .Tint = TEXT_COLOUR});
Button& AddButton(SceneObject& parent, std::string name, std::string caption);
Toggle& AddToggle(SceneObject& parent, std::string name, std::string caption);
Slider& AddSlider(SceneObject& parent, std::string name, SliderDirection direction = SliderDirection::LeftToRight);
Dropdown& AddDropdown(SceneObject& parent, std::string name, std::vector<std::string> options);
InputField& AddInputField(SceneObject& parent, std::string name, std::string placeholder);
// A vertical list with a scrollbar. Its content is as high as all the children together.
ScrollView& AddScrollView(SceneObject& parent, std::string name);

}  // namespace plom
