// How every screen begins, opens and looks. What is read or filled in stands on a light, opaque sheet; what lies over
// the scene stands on dark glass. A canvas unit is 1/160 inch on every phone, so that a size is one for fingers, too.
#pragma once

#include "Icons.h"
#include "Layouts.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "WidgetTemplates.h"

namespace plom {

// What covers what.
enum class ScreenLayer {
  SceneHud = 0,        // displays over the scene
  SceneSwipes = 5,     // what takes fingers anywhere on the scene: the buttons that are shown beside it stay free
  SceneControls = 10,  // buttons, sliders and bubbles over it
  Screen = 20,         // a screen of its own: a map, a card, a form
  Menu = 30,           // opened from any of these
  Dialog = 40,         // a question to be answered first
  Permissions = 50,
  Disclaimer = 60,
  Debug = 150,
  Notifications = 200
};

// Canvas units. What can be touched is at least TOUCH_SIZE wide and high.
inline constexpr float SCREEN_MARGIN = 16, SCREEN_SPACING = 8, CORNER_RADIUS = 12, ICON_SIZE = 28;

inline constexpr Colour SHEET_COLOUR = WHITE;
inline constexpr Colour LINE_COLOUR{0.85f, 0.88f, 0.91f, 1};  // between rows
inline constexpr Colour GLASS_COLOUR{0.08f, 0.1f, 0.13f, 0.86f};
inline constexpr Colour GLASS_FIELD_COLOUR{1, 1, 1, 0.16f};
inline constexpr Colour GLASS_HINT_COLOUR{0.76f, 0.81f, 0.86f, 1};
inline constexpr Colour SHADE_COLOUR{0, 0, 0, 0.45f};  // over what a dialog covers
inline constexpr Colour GOOD_COLOUR{0.18f, 0.62f, 0.32f, 1}, WARNING_COLOUR{0.9f, 0.58f, 0.1f, 1},
    DANGER_COLOUR{0.78f, 0.2f, 0.18f, 1};
inline constexpr Colour GLASS_WARNING_COLOUR{1, 0.78f, 0.43f, 1};  // of texts and signs; the darker one suits areas

enum class Background { Sheet, Glass };
enum class TextRole { Title, Heading, Body, Note };
TextFormat FormatOf(TextRole role, Background background = Background::Sheet,
                    TextAlignment alignment = TextAlignment::Left);

// Begins a screen on its template's root: a canvas, its background, if any, over the whole display, and the part that
// is clear of notches and bars, which is returned under the name "Screen".
SceneObject& AddScreen(SceneObject& root, ScreenLayer layer, Colour background = CLEAR);
// For other canvases that fill the screen.
void UseScreenUnits(Canvas& canvas);

// Makes a screen from its template below the scene's root. Its controller stands on the template's root. Its owner
// closes it.
template <class Controller>
Controller& OpenScreen(void (*build)(SceneObject&), const std::string& name) {
  const auto screen = Instantiate(build, name);
  AddToRoot(*screen);
  if (auto* controller = screen->template Get<Controller>()) return *controller;
  throw std::logic_error("The template of " + name + " has no such controller on its root.");
}
// By its controller, which may be none.
template <class Controller>
void CloseScreen(const Ref<Controller>& controller) {
  if (controller) Destroy(Ref<SceneObject>(&controller->Object()));
}

// The upper line of a sheet, which leaves room for the close button. Both are TOUCH_SIZE high.
TextGraphic& AddTitle(SceneObject& sheet, std::string text, Background background = Background::Sheet);
// A cross named "Close" in the upper right corner, whatever layout the parent has.
Button& AddCloseButton(SceneObject& parent, Background background = Background::Sheet);
Button& AddCloseButtonOverScene(SceneObject& screen);  // where the scene's own buttons are, clear of the edge

// A rounded surface for anything; a card is one in the middle of the screen, as high as its content, which is a list.
ImageGraphic& AddRoundedPanel(SceneObject& parent, std::string name, Background background);
SceneObject& AddCard(SceneObject& screen, std::string name, Background background = Background::Sheet);
// Below the title a list that scrolls once it is higher than its place; returned is what holds its rows, "Content".
SceneObject& AddScrollingList(SceneObject& sheet, std::string name, bool hasFooter = false);
// Back to its first row, as for each new search: what was found would lie out of sight.
void ScrollToTop(SceneObject& content);
// Along the lower edge, where the thumb is: a row "Footer" whose buttons share the width.
SceneObject& AddFooter(SceneObject& sheet);

enum class ButtonRole { Main, Other, Danger };
Button& AddAction(SceneObject& parent, std::string name, std::string caption, ButtonRole role = ButtonRole::Main,
                  Background background = Background::Sheet);
// Square. On glass that lies on no plate yet it brings its own dark disc.
Button& AddIconButton(SceneObject& parent, std::string name, std::string_view icon, Background background);
ImageGraphic& AddIcon(SceneObject& parent, std::string name, std::string_view icon, Colour tint = TEXT_COLOUR);

}  // namespace plom
