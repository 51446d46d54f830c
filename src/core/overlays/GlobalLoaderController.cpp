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
constexpr Colour BACKGROUND_COLOUR{0, 0, 0, 0.35f};
constexpr float VALVE_SIZE = 96, CANCEL_WIDTH = 160, CANCEL_MARGIN = 24;  // canvas units
constexpr Vector2 REFERENCE_SCREEN_SIZE{400, 800};

// Draws a hand wheel with rim, hub and three spokes, in white on a transparent background.
Image DrawValve() {
  constexpr int IMAGE_SIZE = 256;
  // Sizes, divided by half of the image's width.
  constexpr float RIM_RADIUS = 0.82f, RIM_HALF_WIDTH = 0.12f, HUB_RADIUS = 0.2f, SPOKE_HALF_WIDTH = 0.06f,
                  EDGE_BLUR = 3.0f / IMAGE_SIZE;
  constexpr int SPOKE_COUNT = 3;
  Image image(IMAGE_SIZE, IMAGE_SIZE);
  for (int y = 0; y < IMAGE_SIZE; ++y)
    for (int x = 0; x < IMAGE_SIZE; ++x) {
      const Vector2 pixelPosition = (Vector2(x, y) + 0.5f) / (IMAGE_SIZE / 2.0f) - 1.0f;
      const float distanceFromCentre = glm::length(pixelPosition);
      // The distance from the nearest part of the wheel. Negative inside of this part.
      float distanceFromWheel =
          std::min(std::abs(distanceFromCentre - RIM_RADIUS) - RIM_HALF_WIDTH, distanceFromCentre - HUB_RADIUS);
      for (int spoke = 0; spoke < SPOKE_COUNT; ++spoke) {
        const float spokeAngle = glm::radians(90.0f + 360.0f / SPOKE_COUNT * static_cast<float>(spoke));
        const Vector2 spokeDirection(std::cos(spokeAngle), std::sin(spokeAngle));
        const float distanceFromSpoke =
            std::abs(spokeDirection.x * pixelPosition.y - spokeDirection.y * pixelPosition.x) - SPOKE_HALF_WIDTH;
        if (glm::dot(spokeDirection, pixelPosition) > 0 && distanceFromCentre < RIM_RADIUS)
          distanceFromWheel = std::min(distanceFromWheel, distanceFromSpoke);
      }
      image.SetPixel(x, y, WHITE.WithAlpha(std::clamp(0.5f - distanceFromWheel / EDGE_BLUR, 0.0f, 1.0f)));
    }
  return image;
}

}  // namespace

void GlobalLoaderController::OnFirstFrame() {
  _valve = Object().FindByPath("LoaderCanvas/Valve");
  Object().FindChild("LoaderCanvas")->Get<Canvas>()->RenderCamera = Camera::Main();
}

void GlobalLoaderController::OnEveryFrame() {
  if (!_valve) return;  // null while the overlay is being destroyed
  const auto turnDegrees = static_cast<float>(SpinSpeed * CurrentClock().FrameDelta());
  _valve->SetLocalRotation(_valve->LocalRotation() * AngleAxis(turnDegrees, -FORWARD));
}

void BuildLoaderOverlay(SceneObject& root) {
  static const Image VALVE_IMAGE = DrawValve();
  auto& loaderController = root.Add<GlobalLoaderController>();
  SceneObject& valveCanvasObject = *SceneObject::Create("LoaderCanvas", &root);
  auto& valveCanvas = valveCanvasObject.Add<Canvas>();
  valveCanvas.Kind = CanvasKind::Camera;
  valveCanvas.Order = CANVAS_ORDER;
  valveCanvas.SetReferenceSize(REFERENCE_SCREEN_SIZE, 0);
  RectOf(AddImage(valveCanvasObject, "Veil", BACKGROUND_COLOUR).Object()).FillParent();
  RectOf(AddImage(valveCanvasObject, "Valve", WHITE, std::make_shared<Texture>(VALVE_IMAGE)).Object())
      .PlaceAtAnchor({0.5f, 0.5f}, Vector2(VALVE_SIZE));

  // The cancel button has a canvas of its own, because other screens may cover the valve's canvas. Because of the
  // heightWeight 0.5, the button has the same size in portrait and landscape.
  SceneObject& cancelCanvasObject = *SceneObject::Create("CancelCanvas", &root);
  auto& cancelCanvas = cancelCanvasObject.Add<Canvas>();
  cancelCanvas.Order = CANVAS_ORDER;
  cancelCanvas.SetReferenceSize(REFERENCE_SCREEN_SIZE, 0.5f);
  auto& cancelButton = AddButton(cancelCanvasObject, "CancelButton", ToUpperForUser(Localise("Labels/cancel_label")));
  RectOf(cancelButton.Object()).PlaceAtAnchor({0.5f, 0}, {CANCEL_WIDTH, TOUCH_TARGET_SIZE}, {0, CANCEL_MARGIN});
  cancelButton.Object().Add<TapGuard>();
  cancelButton.Object().SetActive(false);
  loaderController.CancelButton = &cancelButton;
}

}  // namespace plom
