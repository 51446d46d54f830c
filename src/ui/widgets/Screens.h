// The common parts and the style of all screens. Forms and texts are on a light, opaque sheet. Everything else over the
// scene is on "glass": a dark, transparent panel. A canvas unit is 1/160 inch, or less on very small screens, so that
// buttons of a fixed size fit the user's fingers.
#pragma once

#include "Icons.h"
#include "Layouts.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "WidgetTemplates.h"

namespace plom {

// The layers of screens, from the back to the front. A screen covers all screens with a lower number.
enum class ScreenLayer {
  SceneHud = 0,        // displays and most sliders over the scene
  SceneSwipes = 5,     // for swipes anywhere on the scene, except on the buttons over the scene
  SceneControls = 10,  // buttons and bubbles over the scene
  Screen = 20,         // for example a map, a card or a form
  Menu = 30,           // can be opened over the scene or over a screen
  Dialog = 40,         // a question that the user must answer first
  Permissions = 50,
  Disclaimer = 60,
  Debug = 150,
  Notifications = 200
};

// Sizes in canvas units. Make everything that the user can tap at least TOUCH_TARGET_SIZE wide and high.
inline constexpr float SCREEN_MARGIN = 16, SCREEN_SPACING = 8, CORNER_RADIUS = 12, ICON_SIZE = 28;

inline constexpr Colour SHEET_COLOUR = WHITE;
inline constexpr Colour SEPARATOR_COLOUR{0.85f, 0.88f, 0.91f, 1};  // between rows
inline constexpr Colour GLASS_COLOUR{0.08f, 0.1f, 0.13f, 0.86f};
inline constexpr Colour GLASS_FIELD_COLOUR{1, 1, 1, 0.16f};
inline constexpr Colour GLASS_HINT_COLOUR{0.76f, 0.81f, 0.86f, 1};
inline constexpr Colour DIMMING_COLOUR{0, 0, 0, 0.45f};  // dims the screen behind a dialog
inline constexpr Colour GOOD_COLOUR{0.18f, 0.62f, 0.32f, 1}, WARNING_COLOUR{0.9f, 0.58f, 0.1f, 1},
    DANGER_COLOUR{0.78f, 0.2f, 0.18f, 1};
// The colour of warning texts and warning icons on glass. Filled areas have WARNING_COLOUR instead.
inline constexpr Colour GLASS_WARNING_COLOUR{1, 0.78f, 0.43f, 1};

enum class Background { Sheet, Glass };
enum class TextRole { Title, Heading, Body, Note };
TextFormat FormatOf(TextRole role, Background background = Background::Sheet,
                    TextAlignment alignment = TextAlignment::Left);

// Adds a canvas to the root of a screen's template. Fills the whole display with the background colour, unless this
// colour is transparent. Returns a new child "Screen", which covers the display without notches and system bars.
SceneObject& AddScreen(SceneObject& root, ScreenLayer layer, Colour background = TRANSPARENT);
// Gives a full-screen canvas the canvas units that all screens have. AddScreen() already calls this function.
void UseScreenUnits(Canvas& canvas);

// Creates a screen from its template, and returns its controller, which must be on the template's root. The caller must
// close the screen.
template <class Controller>
Controller& OpenScreen(void (*build)(SceneObject&), const std::string& name) {
  const auto screen = Instantiate(build, name);
  AddToRoot(*screen);
  if (auto* controller = screen->template Get<Controller>()) return *controller;
  throw std::logic_error("The template of " + name + " has no such controller on its root.");
}
// Closes the screen of a controller, which may be null.
template <class Controller>
void CloseScreen(const Ref<Controller>& controller) {
  if (controller) Destroy(Ref<SceneObject>(&controller->Object()));
}

// Adds a title at the top of a sheet, and leaves space for the close button. The title and the button are
// TOUCH_TARGET_SIZE high.
TextGraphic& AddTitle(SceneObject& sheet, std::string text, Background background = Background::Sheet);
// Adds a cross named "Close" in the upper right corner. The parent's layout does not move it.
Button& AddCloseButton(SceneObject& parent, Background background = Background::Sheet);
Button& AddCloseButtonOverScene(SceneObject& screen);  // in line with the buttons at the upper edge of the scene

// Adds a panel with round corners.
ImageGraphic& AddRoundedPanel(SceneObject& parent, std::string name, Background background);
// Adds a panel with round corners in the centre of the screen. The panel arranges its children in a list, and is as
// high as this list.
SceneObject& AddCard(SceneObject& screen, std::string name, Background background = Background::Sheet);
// Adds a scrolling list below the title of a sheet. Returns the list's object "Content", which contains the rows.
SceneObject& AddScrollingList(SceneObject& sheet, std::string name, bool hasFooter = false);
// Scrolls to the first row. Call it after each new search, because the first results might be hidden otherwise.
void ScrollToTop(SceneObject& content);
// Adds a row "Footer" at the lower edge of a sheet, where the thumb reaches the buttons. The buttons share the width.
SceneObject& AddFooter(SceneObject& sheet);

enum class ButtonRole { Main, Other, Danger };
Button& AddActionButton(SceneObject& parent, std::string name, std::string caption, ButtonRole role = ButtonRole::Main,
                        Background background = Background::Sheet);
// Adds a square button with an icon. With Background::Glass, the button has a dark disc, unless its parent is a panel.
Button& AddIconButton(SceneObject& parent, std::string name, std::string_view icon, Background background);
ImageGraphic& AddIcon(SceneObject& parent, std::string name, std::string_view icon, Colour tint = TEXT_COLOUR);

}  // namespace plom
