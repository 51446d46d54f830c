#include "GlobalLoaderController.h"

#include "Camera.h"
#include "Clock.h"
#include "Culture.h"
#include "Localisation.h"
#include "TapGuard.h"
#include "Widgets.h"

namespace plom {
namespace {

constexpr int CANVAS_ORDER = 100;
constexpr Colour BACKGROUND{0, 0, 0, 0.35f};
constexpr float VALVE_SIZE = 96, CANCEL_WIDTH = 160, CANCEL_MARGIN = 24;  // canvas units
constexpr Vector2 REFERENCE_SIZE{400, 800};

// Draws a hand wheel with rim, hub and three spokes, in white on a transparent background.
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
        const Vector2 direction(std::cos(angle), std::sin(angle));
        const float distance = std::abs(direction.x * point.y - direction.y * point.x) - SPOKE_HALF_WIDTH;
        if (glm::dot(direction, point) > 0 && radius < RIM) outside = std::min(outside, distance);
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
  if (!_valve) return;  // while the overlay is being destroyed
  const auto degrees = static_cast<float>(SpinSpeed * CurrentClock().FrameDelta());
  _valve->SetLocalRotation(_valve->LocalRotation() * AngleAxis(degrees, -FORWARD));
}

void BuildLoaderOverlay(SceneObject& root) {
  static const Image VALVE = DrawValve();
  auto& loader = root.Add<GlobalLoaderController>();
  SceneObject& canvasObject = *SceneObject::Create("LoaderCanvas", &root);
  auto& canvas = canvasObject.Add<Canvas>();
  canvas.Kind = CanvasKind::Camera;
  canvas.Order = CANVAS_ORDER;
  canvas.SetScaler(REFERENCE_SIZE, 0);
  RectOf(AddImage(canvasObject, "Veil", BACKGROUND).Object()).Stretch();
  RectOf(AddImage(canvasObject, "Valve", WHITE, std::make_shared<Texture>(VALVE)).Object())
      .Place({0.5f, 0.5f}, Vector2(VALVE_SIZE));

  // Other screens may cover the valve's canvas, which a camera draws, so the cancel button has a canvas of its own. The
  // button is below the valve, and has the same size in portrait and landscape.
  SceneObject& cancelObject = *SceneObject::Create("CancelCanvas", &root);
  auto& cancelCanvas = cancelObject.Add<Canvas>();
  cancelCanvas.Order = CANVAS_ORDER;
  cancelCanvas.SetScaler(REFERENCE_SIZE, 0.5f);
  auto& cancelButton = AddButton(cancelObject, "CancelButton", ToUpperForUser(Localise("Labels/cancel_label")));
  RectOf(cancelButton.Object()).Place({0.5f, 0}, {CANCEL_WIDTH, TOUCH_SIZE}, {0, CANCEL_MARGIN});
  cancelButton.Object().Add<TapGuard>();
  cancelButton.Object().SetActive(false);
  loader.CancelButton = &cancelButton;
}

}  // namespace plom
