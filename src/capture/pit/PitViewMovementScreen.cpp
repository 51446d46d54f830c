/*
 * Writes the pit's position into the shared ScenePit on every frame. The position comes from one
 * of two sources: the aimed ground point, which CameraSurfaceTranslationControl refreshes by a
 * timer on the same object, or a distance in front of the user. A swipe sets _pitDistance and the
 * placement type, and OnEveryFrame reads both to choose the source. Disabling the screen empties
 * _pitDistance, which brings back aiming.
 */
#include "PitViewMovementScreen.h"

#include "DisplayOrientation.h"
#include "ISceneReferenceFrame.h"
#include "Localisation.h"
#include "PitViewTypeConfigurator.h"
#include "SceneExtensions.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr std::string_view AIMED_POINT_TIMER = "Aim";

// In landscape, places the hint beside the buttons. This keeps the panel low, so that it does not cover the displayed
// distance to the pit.
void ArrangePanel(SceneObject& panel) {
  const bool isPortrait = DisplayOrientation::Instance().IsPortrait();
  const float rowCount = isPortrait ? 2 : 1;
  // The lower edge lies at SCREEN_MARGIN, so the rest is the panel's height: two rows and three
  // gaps in portrait, one row and two gaps in landscape.
  RectOf(panel).SetOffsetMax(
      {-SCREEN_MARGIN, SCREEN_MARGIN + rowCount * TOUCH_TARGET_SIZE + (rowCount + 1) * SCREEN_SPACING});
  auto& panelLayout = *panel.Get<ListLayout>();
  panelLayout.IsVertical = isPortrait;
  panelLayout.ExpandsWidth = !isPortrait;
}

}  // namespace

void CameraSurfaceTranslationControl::OnCreated() { _terrain = &SingletonOf<ISceneReferenceFrame>().GetLandscape(); }

void CameraSurfaceTranslationControl::OnEnabled() {
  StartTimer(std::string(AIMED_POINT_TIMER), 0.01, 0.1, [this] { UpdatePosition(); });
}
void CameraSurfaceTranslationControl::OnDisabled() { CancelTimer(AIMED_POINT_TIMER); }

void CameraSurfaceTranslationControl::UpdatePosition() {
  constexpr float MAX_RAY_LENGTH = 50;  // metres
  const SceneObject& camera = MainCamera();
  Vector3 groundPoint;
  if (!_terrain->RaycastToHighPoly({camera.Position(), camera.Forward()}, MAX_RAY_LENGTH, groundPoint)) {
    Position.reset();
    return;
  }
  const Vector3 cameraToGroundPoint = groundPoint - camera.Position();
  // Only the horizontal distance counts. A point 12 m away along x and 16 m along z is at the
  // limit of 20 m and is accepted, however deep the ray finds it. A farther point keeps the last
  // Position.
  if (std::hypot(cameraToGroundPoint.x, cameraToGroundPoint.z) <= MAX_TRANSLATION_DISTANCE) Position = groundPoint;
}

void PitViewMovementScreen::OnCreated() {
  _pit = &SingletonOf<ScenePit>();
  _aimedPointFinder = &Object().GetOrAdd<CameraSurfaceTranslationControl>();
  Gesture->Moved.AddListener(this, &PitViewMovementScreen::ChangePitDistance);
}

void PitViewMovementScreen::ChangePitDistance(const PointerEvent& pointer) {
  if (!IsActiveAndEnabled()) return;
  const Vector3 cameraToPit = _pit->Configuration.Position - MainCamera().Position();
  // Starts at the pit's present distance, so that the first swipe continues from the aimed point
  // without a jump. If the pit was still at the far position of NO_PIT, the clamp below brings it
  // to 20 m.
  if (!_pitDistance) _pitDistance = std::hypot(cameraToPit.x, cameraToPit.z);
  _placementType = PitViewPlacementType::Swipes;
  // Converting pixels to millimetres makes equal finger movements count equally on all screens:
  // 100 pixels at 10 per millimetre are 10 mm, or 0.5 m at the default sensitivity.
  const float swipeMillimetres = (pointer.Position.y - pointer.PreviousPosition.y) / PixelsPerMillimetre();
  _pitDistance = std::clamp(*_pitDistance + swipeMillimetres * SwipeSensitivity, 0.0f, MAX_TRANSLATION_DISTANCE);
}

void PitViewMovementScreen::OnEveryFrame() {
  Vector3& pitPosition = _pit->Configuration.Position;
  // The second test matters after the screen was disabled: _placementType is still Swipes then,
  // but there is no distance to use.
  const bool followsAimedPoint = _placementType == PitViewPlacementType::Cursor || !_pitDistance;
  PlacePitButton->SetInteractable(!followsAimedPoint || _aimedPointFinder->Position);
  if (followsAimedPoint) {
    pitPosition = _aimedPointFinder->Position.value_or(PitViewTypeConfigurator::NO_PIT.Position);
    return;
  }
  const SceneObject& camera = MainCamera();
  const Vector3 pointInFrontOfUser = camera.Position() + camera.HorizontalForward() * *_pitDistance;
  // Drops the point from camera height to the shown ground, so the pit stays on it as the user
  // walks or turns.
  pitPosition =
      pointInFrontOfUser - UP * SingletonOf<ISceneReferenceFrame>().HeightAboveShownGround(pointInFrontOfUser);
}

void BuildPitViewMovementScreen(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::SceneSwipes);
  auto& touchArea = AddImage(screen, "Area", TRANSPARENT);  // receives the swipes that change the pit's distance
  RectOf(touchArea.Object()).FillParent();
  auto& movementScreen = root.Add<PitViewMovementScreen>();
  movementScreen.Gesture = &touchArea.Object().Add<PointerGesture>();

  SceneObject& panel = AddRoundedPanel(screen, "Panel", Background::Glass).Object();
  RectOf(panel).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetOffsetMin({SCREEN_MARGIN, SCREEN_MARGIN});
  auto& panelLayout = panel.Add<ListLayout>();
  panelLayout.InnerPadding = {SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING};
  panelLayout.Spacing = SCREEN_SPACING;
  // Needs the ListLayout added above, and sets the top edge that SetOffsetMin left open.
  ArrangePanel(panel);
  DisplayOrientation::Instance().OrientationChanged.AddListener(&movementScreen,
                                                                [&panel](ScreenOrientation) { ArrangePanel(panel); });
  auto& hintText = AddText(panel, "Hint", Localise("PitView/hint"),
                           FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre));
  // Gives the hint and the buttons the same width in landscape.
  constexpr Vector2 SHARED_PREFERRED_SIZE{1, TOUCH_TARGET_SIZE};
  hintText.Object().Add<LayoutElement>().PreferredSize = SHARED_PREFERRED_SIZE;
  SceneObject& buttonRow = AddRectangle(panel, "Actions");
  buttonRow.Add<LayoutElement>().PreferredSize = SHARED_PREFERRED_SIZE;
  auto& placePitButton = AddActionButton(buttonRow, "Place", Localise("PitView/place"));
  RectOf(placePitButton.Object()).FillParent(0, 0, TOUCH_TARGET_SIZE + SCREEN_SPACING, 0);
  placePitButton.Clicked.AddListener(&movementScreen, &PitViewMovementScreen::PlaceButtonClicked);
  movementScreen.PlacePitButton = &placePitButton;
  auto& closeButton = AddIconButton(buttonRow, "Close", ICON_CLOSE, Background::Glass);
  RectOf(closeButton.Object()).PlaceAtAnchor({1, 0.5f}, Vector2(TOUCH_TARGET_SIZE));
  closeButton.Clicked.AddListener(&movementScreen, &PitViewMovementScreen::CloseButtonClicked);
}

}  // namespace plom
