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

constexpr double NEVER = std::numeric_limits<double>::infinity();

std::string Metres(float metres) { return NumberForUser(metres, 2, 2) + "m"; }

// A lying phone has the button beside the rest, so that what is placed stays in sight.
void ArrangePanel(SceneObject& panel) {
  constexpr float WIDTH = 304, WIDTH_LYING = 448;
  const bool isPortrait = DisplayOrientation::Instance().IsPortrait();
  RectOf(panel).SetSizeDelta({isPortrait ? WIDTH : WIDTH_LYING, 0});
  auto& list = *panel.Get<ListLayout>();
  list.IsVertical = isPortrait;
  list.ExpandsWidth = !isPortrait;
}

}  // namespace

void CameraTranslationControl::OnCreated() { TouchArea->Moved.AddListener(this, &CameraTranslationControl::Swipe); }

// What stands farther off already, or nearer, does not leap to the limit.
void CameraTranslationControl::Swipe(const PointerEvent& finger) {
  _followsFrom = std::min(_followsFrom, CurrentClock().FrameSeconds());  // though it was left
  const float centimetres = (finger.Position.y - finger.Previous.y) / (10 * PixelsPerMillimetre());
  SetDistance(std::clamp(_distance + centimetres * SwipeSensitivity, std::min(MIN_DISTANCE, _distance),
                         std::max(MAX_DISTANCE, _distance)));
}

void CameraTranslationControl::Initialize(const Ref<SceneObject>& targetObject, float distance) {
  _target = targetObject;
  SetDistance(distance);
  ShowDepth();
}

void CameraTranslationControl::SetDistance(float metres) {
  _distance = metres;
  DistanceValue->SetText(Metres(_distance));
}

void CameraTranslationControl::OnEnabled() {
  constexpr double DELAY = 0.25;  // seconds
  if (_followsFrom != NEVER) _followsFrom = CurrentClock().FrameSeconds() + DELAY;
  _intersections = FindComponent<ISpatialIntersectionDetector>();
  if (_intersections) _intersections->StartIntersectionVisualization();
}

void CameraTranslationControl::OnDisabled() {
  if (_intersections) _intersections->StopIntersectionVisualization();
}

void CameraTranslationControl::ReleaseTarget() { _followsFrom = NEVER; }

void CameraTranslationControl::OnEveryFrame() {
  if (_target && CurrentClock().FrameSeconds() >= _followsFrom) FollowCamera();
}

// It snaps to a surface that the phone has found close to it.
void CameraTranslationControl::FollowCamera() {
  constexpr float SNAPPING_DISTANCE = 0.3f;  // metres
  const SceneObject& camera = MainCamera();
  Vector3 point = camera.Position() + camera.Forward() * _distance;
  const auto hit = _intersections ? _intersections->GetIntersection(camera.Position(), camera.Forward()) : std::nullopt;
  if (hit && glm::distance(*hit, point) < SNAPPING_DISTANCE) point = *hit;
  _target->SetPosition(point);
  ShowDepth();
}

void CameraTranslationControl::ShowDepth() {
  const float depth = _target ? SingletonOf<ISceneReferenceFrame>().HeightAboveTrueGround(_target->Position()) : 0;
  DepthValue->SetText(Metres(std::abs(depth)));
  DepthLabel->SetText(
      Localise(depth < 0 ? "PlacemarkInformation/depth_negative_value" : "PlacemarkInformation/depth_positive_value"));
}

CameraTranslationControl& AddPositionTranslation(SceneObject& screen, std::string nextCaption) {
  constexpr float VALUES_HEIGHT = 46;
  SceneObject& object = AddRectangle(screen, "PositionTranslation");
  RectOf(object).Stretch();
  object.SetActive(false);  // complete before it is created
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
