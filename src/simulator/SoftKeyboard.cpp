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
    const float height = _screen->KeyboardHeight();
    if (height == std::exchange(_height, height)) return;
    _panel->SetActive(height > 0);
    RectOf(*_panel).SetSizeDelta({0, height});
  }

 private:
  std::shared_ptr<SimulatedScreen> _screen;
  Ref<SceneObject> _panel;
  float _height = 0;
};

}  // namespace

void BuildSoftKeyboard(std::shared_ptr<SimulatedScreen> screen) {
  const auto root = SceneObject::Create("SimulatedKeyboard");
  root->Add<Canvas>().Order = CANVAS_ORDER;
  SceneObject& panel = AddImage(*root, "Panel", PANEL_COLOUR).Object();
  RectOf(panel).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0});
  auto& text = AddText(panel, "Text", "Type on your own keyboard",
                       {.Size = 16 * screen->Density(), .Alignment = TextAlignment::Centre, .Tint = HINT_COLOUR});
  RectOf(text.Object()).Stretch();
  panel.SetActive(false);
  root->SetLayer(BACKDROP_LAYER);  // the keyboard is not a part of the application
  root->Add<SoftKeyboard>(std::move(screen), panel);
}

}  // namespace plom
