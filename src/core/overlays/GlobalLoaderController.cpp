#include "GlobalLoaderController.h"

#include "Camera.h"
#include "Clock.h"
#include "Culture.h"
#include "Localisation.h"
#include "TapGuard.h"
#include "Widgets.h"

namespace plom {
namespace {

constexpr int ORDER = 100;
constexpr Colour VEIL{0, 0, 0, 0.35f};
constexpr float VALVE_SIZE = 96, WAY_BACK_WIDTH = 160, WAY_BACK_MARGIN = 24;  // canvas units
constexpr Vector2 REFERENCE_SIZE{400, 800};

// A hand wheel: rim, hub and three spokes, white on nothing.
Image DrawValve() {
  constexpr int SIZE = 256;
  constexpr float RIM = 0.82f, RIM_HALF_WIDTH = 0.12f, HUB = 0.2f, SPOKE_HALF_WIDTH = 0.06f, EDGE = 3.0f / SIZE;
  constexpr int SPOKES = 3;
  Image image(SIZE, SIZE);
  for (int y = 0; y < SIZE; ++y)
    for (int x = 0; x < SIZE; ++x) {
      const Vector2 point = (Vector2(x, y) + 0.5f) / (SIZE / 2.0f) - 1.0f;
      const float radius = glm::length(point);
      float outside = std::min(std::abs(radius - RIM) - RIM_HALF_WIDTH, radius - HUB);  // distance to the nearest part
      for (int spoke = 0; spoke < SPOKES; ++spoke) {
        const float angle = glm::radians(90.0f + 360.0f / SPOKES * static_cast<float>(spoke));
        const Vector2 along(std::cos(angle), std::sin(angle));
        const float aside = std::abs(along.x * point.y - along.y * point.x) - SPOKE_HALF_WIDTH;
        if (glm::dot(along, point) > 0 && radius < RIM) outside = std::min(outside, aside);
      }
      image.Set(x, y, WHITE.WithAlpha(std::clamp(0.5f - outside / EDGE, 0.0f, 1.0f)));
    }
  return image;
}

}  // namespace

void GlobalLoaderController::OnFirstFrame() {
  _valve = Object().FindByPath("LoaderCanvas/Valve");
  Object().FindChild("LoaderCanvas")->Get<Canvas>()->RenderCamera = Camera::Main();
}

void GlobalLoaderController::OnEveryFrame() {
  if (!_valve) return;  // on its way out
  const auto turn = static_cast<float>(SpinSpeed * CurrentClock().FrameDelta());
  _valve->SetLocalRotation(_valve->LocalRotation() * AngleAxis(turn, -FORWARD));
}

void BuildLoaderOverlay(SceneObject& root) {
  static const Image VALVE = DrawValve();
  auto& loader = root.Add<GlobalLoaderController>();
  SceneObject& canvasObject = *SceneObject::Create("LoaderCanvas", &root);
  auto& canvas = canvasObject.Add<Canvas>();
  canvas.Kind = CanvasKind::Camera;
  canvas.Order = ORDER;
  canvas.SetScaler(REFERENCE_SIZE, 0);
  RectOf(AddImage(canvasObject, "Veil", VEIL).Object()).Stretch();
  RectOf(AddImage(canvasObject, "Valve", WHITE, std::make_shared<Texture>(VALVE)).Object())
      .Place({0.5f, 0.5f}, Vector2(VALVE_SIZE));

  // A screen's own shield covers what a camera draws. Upright and lying it is of one size, below the valve.
  SceneObject& above = *SceneObject::Create("CancelCanvas", &root);
  auto& screen = above.Add<Canvas>();
  screen.Order = ORDER;
  screen.SetScaler(REFERENCE_SIZE, 0.5f);
  auto& wayBack = AddButton(above, "CancelButton", ToUpperForUser(Localise("Labels/cancel_label")));
  RectOf(wayBack.Object()).Place({0.5f, 0}, {WAY_BACK_WIDTH, TOUCH_SIZE}, {0, WAY_BACK_MARGIN});
  wayBack.Object().Add<TapGuard>();
  wayBack.Object().SetActive(false);
  loader.CancelButton = &wayBack;
}

}  // namespace plom
