#include "CameraTranslationControl.h"

#include "Clock.h"
#include "ControlPanel.h"
#include "Culture.h"
#include "DisplayOrientation.h"
#include "ISceneReferenceFrame.h"
#include "Localisation.h"
#include "TagMarker.h"

namespace plom {
namespace {

constexpr double NO_START = std::numeric_limits<double>::infinity();

std::string FormatMetres(float metres) { return NumberForUser(metres, 2, 2) + "m"; }

// Places the button beside the other widgets in landscape. The panel is then low, and does not cover the object.
void ArrangePanel(SceneObject& panel) {
  constexpr float PORTRAIT_WIDTH = 304, LANDSCAPE_WIDTH = 448;
  const bool isPortrait = DisplayOrientation::Instance().IsPortrait();
  RectOf(panel).SetSizeDelta({isPortrait ? PORTRAIT_WIDTH : LANDSCAPE_WIDTH, 0});
  auto& list = *panel.Get<ListLayout>();
  list.IsVertical = isPortrait;
  list.ExpandsWidth = !isPortrait;
}

}  // namespace

void CameraTranslationControl::OnCreated() { TouchArea->Moved.AddListener(this, &CameraTranslationControl::Swipe); }

// Changes the object's distance within its limits. If the object is already outside, it does not jump to the limit.
void CameraTranslationControl::Swipe(const PointerEvent& pointer) {
  _followStartSeconds =
      std::min(_followStartSeconds, CurrentClock().FrameSeconds());  // also ends the effect of ReleaseTarget()
  const float centimetres = (pointer.Position.y - pointer.Previous.y) / (10 * PixelsPerMillimetre());
  SetDistance(std::clamp(_cameraDistance + centimetres * SwipeSensitivity, std::min(MIN_DISTANCE, _cameraDistance),
                         std::max(MAX_DISTANCE, _cameraDistance)));
}

void CameraTranslationControl::Initialize(const Ref<SceneObject>& targetObject, float distance) {
  _movedObject = targetObject;
  SetDistance(distance);
  ShowDepth();
}

void CameraTranslationControl::SetDistance(float metres) {
  _cameraDistance = metres;
  DistanceValue->SetText(FormatMetres(_cameraDistance));
}

void CameraTranslationControl::OnEnabled() {
  constexpr double DELAY = 0.25;  // seconds until the object follows the camera
  if (_followStartSeconds != NO_START) _followStartSeconds = CurrentClock().FrameSeconds() + DELAY;
  _surfaceDetector = FindComponent<ISpatialIntersectionDetector>();
  if (_surfaceDetector) _surfaceDetector->StartIntersectionVisualization();
}

void CameraTranslationControl::OnDisabled() {
  if (_surfaceDetector) _surfaceDetector->StopIntersectionVisualization();
}

void CameraTranslationControl::ReleaseTarget() { _followStartSeconds = NO_START; }

void CameraTranslationControl::OnEveryFrame() {
  if (_movedObject && CurrentClock().FrameSeconds() >= _followStartSeconds) FollowCamera();
}

// Places the object in front of the camera, or on a detected surface if one is close to this point.
void CameraTranslationControl::FollowCamera() {
  constexpr float SNAPPING_DISTANCE = 0.3f;  // metres
  const SceneObject& camera = MainCamera();
  Vector3 point = camera.Position() + camera.Forward() * _cameraDistance;
  const auto hit =
      _surfaceDetector ? _surfaceDetector->GetIntersection(camera.Position(), camera.Forward()) : std::nullopt;
  if (hit && glm::distance(*hit, point) < SNAPPING_DISTANCE) point = *hit;
  _movedObject->SetPosition(point);
  ShowDepth();
}

void CameraTranslationControl::ShowDepth() {
  const float depth =
      _movedObject ? SingletonOf<ISceneReferenceFrame>().HeightAboveTrueGround(_movedObject->Position()) : 0;
  DepthValue->SetText(FormatMetres(std::abs(depth)));
  DepthLabel->SetText(
      Localise(depth < 0 ? "PlacemarkInformation/depth_negative_value" : "PlacemarkInformation/depth_positive_value"));
}

CameraTranslationControl& AddPositionTranslation(SceneObject& screen, std::string nextCaption) {
  constexpr float VALUES_HEIGHT = 46;
  SceneObject& object = AddRectangle(screen, "PositionTranslation");
  RectOf(object).Stretch();
  object.SetActive(false);  // OnCreated() must run only when all members are set
  auto& control = object.Add<CameraTranslationControl>();
  control.CloseButton = &AddCloseButtonOverScene(object);

  SceneObject& panel = AddControlPanel(object);
  SceneObject& place = AddRectangle(panel, "Place");
  place.Add<ListLayout>().Spacing = SCREEN_SPACING;
  AddText(place, "Hint", Localise("Tags/placing_hint"),
          FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre));
  SceneObject& values = AddRectangle(place, "Values");
  RectOf(values).SetSizeDelta({0, VALUES_HEIGHT});
  const auto addValue = [&](const char* name, float side, Ref<TextGraphic>& label, Ref<TextGraphic>& value) {
    SceneObject& half = AddRectangle(values, name);
    RectOf(half).SetAnchors({side / 2, 0}, {(side + 1) / 2, 1}).SetOffsetMin({0, 0}).SetOffsetMax({0, 0});
    label = &AddText(half, "Label", "", FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre));
    RectOf(label->Object()).SetAnchors({0, 0.55f}, {1, 1}).SetOffsetMin({0, 0}).SetOffsetMax({0, 0});
    value = &AddText(half, "Value", "", FormatOf(TextRole::Heading, Background::Glass, TextAlignment::Centre));
    RectOf(value->Object()).SetAnchors({0, 0}, {1, 0.55f}).SetOffsetMin({0, 0}).SetOffsetMax({0, 0});
  };
  Ref<TextGraphic> distanceLabel;
  addValue("Distance", 0, distanceLabel, control.DistanceValue);
  distanceLabel->SetText(Localise("Tags/distance"));
  addValue("Depth", 1, control.DepthLabel, control.DepthValue);
  control.NextButton = &AddAction(panel, "Next", std::move(nextCaption));

  ArrangePanel(panel);
  DisplayOrientation::Instance().OrientationChanged.AddListener(&control,
                                                                [&panel](ScreenOrientation) { ArrangePanel(panel); });
  return control;
}

}  // namespace plom
