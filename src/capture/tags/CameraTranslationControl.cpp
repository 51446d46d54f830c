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

std::string FormatMetres(float metres) { return FormatNumberForUser(metres, 2, 2) + "m"; }

// Arranges the panel's widgets side by side in landscape, because a higher panel would cover the placed object.
void ArrangePanel(SceneObject& panel) {
  constexpr float PORTRAIT_WIDTH = 304, LANDSCAPE_WIDTH = 448;
  const bool isPortrait = DisplayOrientation::Instance().IsPortrait();
  RectOf(panel).SetSizeDelta({isPortrait ? PORTRAIT_WIDTH : LANDSCAPE_WIDTH, 0});
  auto& panelLayout = *panel.Get<ListLayout>();
  panelLayout.IsVertical = isPortrait;
  panelLayout.ExpandsWidth = !isPortrait;
}

}  // namespace

void CameraTranslationControl::OnCreated() { TouchArea->Moved.AddListener(this, &CameraTranslationControl::Swipe); }

// Changes the object's distance within its limits. An object that is already outside does not jump to the limit.
void CameraTranslationControl::Swipe(const PointerEvent& pointer) {
  // Ends the effect of StopFollowingCamera(): the object follows the camera again.
  _cameraFollowStartsAt = std::min(_cameraFollowStartsAt, CurrentClock().FrameStartedAt());
  const float swipeCentimetres = (pointer.Position.y - pointer.PreviousPosition.y) / (10 * PixelsPerMillimetre());
  SetObjectDistance(std::clamp(_distanceFromCamera + swipeCentimetres * SwipeSensitivity,
                               std::min(MIN_DISTANCE, _distanceFromCamera),
                               std::max(MAX_DISTANCE, _distanceFromCamera)));
}

void CameraTranslationControl::Initialize(const Ref<SceneObject>& targetObject, float distance) {
  _movedObject = targetObject;
  SetObjectDistance(distance);
  ShowObjectDepth();
}

void CameraTranslationControl::SetObjectDistance(float metres) {
  _distanceFromCamera = metres;
  DistanceText->SetText(FormatMetres(_distanceFromCamera));
}

void CameraTranslationControl::OnEnabled() {
  constexpr double FOLLOW_DELAY = 0.25;  // seconds until the object follows the camera
  if (_cameraFollowStartsAt != NEVER) _cameraFollowStartsAt = CurrentClock().FrameStartedAt() + FOLLOW_DELAY;
  _surfaceDetector = FindComponent<ISpatialIntersectionDetector>();
  if (_surfaceDetector) _surfaceDetector->StartIntersectionVisualization();
}

void CameraTranslationControl::OnDisabled() {
  if (_surfaceDetector) _surfaceDetector->StopIntersectionVisualization();
}

void CameraTranslationControl::StopFollowingCamera() { _cameraFollowStartsAt = NEVER; }

void CameraTranslationControl::OnEveryFrame() {
  if (_movedObject && CurrentClock().FrameStartedAt() >= _cameraFollowStartsAt) FollowCamera();
}

// Places the object in front of the camera, or on a detected surface if one is close to this point.
void CameraTranslationControl::FollowCamera() {
  constexpr float SNAPPING_DISTANCE = 0.3f;  // metres
  const SceneObject& camera = MainCamera();
  Vector3 targetPoint = camera.Position() + camera.Forward() * _distanceFromCamera;
  const auto surfacePoint =
      _surfaceDetector ? _surfaceDetector->GetIntersection(camera.Position(), camera.Forward()) : std::nullopt;
  if (surfacePoint && glm::distance(*surfacePoint, targetPoint) < SNAPPING_DISTANCE) targetPoint = *surfacePoint;
  _movedObject->SetPosition(targetPoint);
  ShowObjectDepth();
}

void CameraTranslationControl::ShowObjectDepth() {
  const float heightAboveGround =
      _movedObject ? SingletonOf<ISceneReferenceFrame>().HeightAboveTerrain(_movedObject->Position()) : 0;
  DepthText->SetText(FormatMetres(std::abs(heightAboveGround)));
  DepthLabel->SetText(Localise(heightAboveGround < 0 ? "PlacemarkInformation/depth_negative_value"
                                                     : "PlacemarkInformation/depth_positive_value"));
}

CameraTranslationControl& AddPositionTranslationScreen(SceneObject& screen, std::string nextCaption) {
  constexpr float VALUE_ROW_HEIGHT = 46;
  SceneObject& controlObject = AddRectangle(screen, "PositionTranslation");
  RectOf(controlObject).FillParent();
  controlObject.SetActive(false);  // OnCreated() must run only when all members are set
  auto& control = controlObject.Add<CameraTranslationControl>();
  control.CloseButton = &AddCloseButtonOverScene(controlObject);

  SceneObject& panel = AddControlPanel(controlObject);
  SceneObject& hintAndValues = AddRectangle(panel, "Place");
  hintAndValues.Add<ListLayout>().Spacing = SCREEN_SPACING;
  AddText(hintAndValues, "Hint", Localise("Tags/placing_hint"),
          FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre));
  SceneObject& valueRow = AddRectangle(hintAndValues, "Values");
  RectOf(valueRow).SetSizeDelta({0, VALUE_ROW_HEIGHT});
  const auto addValueColumn = [&](const char* name, float columnIndex, Ref<TextGraphic>& label,
                                  Ref<TextGraphic>& value) {
    SceneObject& valueColumn = AddRectangle(valueRow, name);
    RectOf(valueColumn)
        .SetAnchors({columnIndex / 2, 0}, {(columnIndex + 1) / 2, 1})
        .SetOffsetMin({0, 0})
        .SetOffsetMax({0, 0});
    label = &AddText(valueColumn, "Label", "", FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre));
    RectOf(label->Object()).SetAnchors({0, 0.55f}, {1, 1}).SetOffsetMin({0, 0}).SetOffsetMax({0, 0});
    value = &AddText(valueColumn, "Value", "", FormatOf(TextRole::Heading, Background::Glass, TextAlignment::Centre));
    RectOf(value->Object()).SetAnchors({0, 0}, {1, 0.55f}).SetOffsetMin({0, 0}).SetOffsetMax({0, 0});
  };
  Ref<TextGraphic> distanceLabel;
  addValueColumn("Distance", 0, distanceLabel, control.DistanceText);
  distanceLabel->SetText(Localise("Tags/distance"));
  addValueColumn("Depth", 1, control.DepthLabel, control.DepthText);
  control.NextButton = &AddActionButton(panel, "Next", std::move(nextCaption));

  ArrangePanel(panel);
  DisplayOrientation::Instance().OrientationChanged.AddListener(&control,
                                                                [&panel](ScreenOrientation) { ArrangePanel(panel); });
  return control;
}

}  // namespace plom
