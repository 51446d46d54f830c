/*
 * Shows a panel along the lower edge of the screen while the simulated screen reports a keyboard
 * height above 0. BuildSoftKeyboard() creates it hidden, and a component on its canvas then
 * follows the height in every frame.
 */
#include "SoftKeyboard.h"

#include "Renderer.h"
#include "Widgets.h"

namespace plom {
namespace {

constexpr int CANVAS_ORDER = 1'000'000;
constexpr Colour PANEL_COLOUR{0.82f, 0.84f, 0.87f, 1};

class SoftKeyboard : public Component {
 public:
  SoftKeyboard(std::shared_ptr<SimulatedScreen> screen, SceneObject& panel)
      : _screen(std::move(screen)), _panel(&panel) {}

  void OnEveryFrame() override {
    const float keyboardHeight = _screen->KeyboardHeight();
    // Stores the new height while comparing it with the old one, so the panel is touched only
    // after a change. The initial 0 matches the hidden panel.
    if (keyboardHeight == std::exchange(_panelHeight, keyboardHeight)) return;
    _panel->SetActive(keyboardHeight > 0);
    RectOf(*_panel).SetSizeDelta({0, keyboardHeight});
  }

 private:
  std::shared_ptr<SimulatedScreen> _screen;
  Ref<SceneObject> _panel;
  float _panelHeight = 0;
};

}  // namespace

void BuildSoftKeyboard(std::shared_ptr<SimulatedScreen> screen) {
  const auto canvasObject = SceneObject::Create("SimulatedKeyboard");
  canvasObject->Add<Canvas>().Order = CANVAS_ORDER;
  SceneObject& panel = AddImage(*canvasObject, "Panel", PANEL_COLOUR).Object();
  // Anchored to both lower corners, the panel needs no extra width, and its height grows upwards.
  RectOf(panel).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0});
  auto& text = AddText(panel, "Text", "Type on your own keyboard",
                       {.Size = 16 * screen->Density(), .Alignment = TextAlignment::Centre, .Tint = HINT_COLOUR});
  RectOf(text.Object()).FillParent();
  panel.SetActive(false);
  // Dumps of the application leave out this layer, because the keyboard belongs to the phone.
  canvasObject->SetLayer(BACKDROP_LAYER);
  canvasObject->Add<SoftKeyboard>(std::move(screen), panel);
}

}  // namespace plom
