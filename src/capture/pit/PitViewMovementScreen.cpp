#include "PitViewMovementScreen.h"

#include "DisplayOrientation.h"
#include "ISceneReferenceFrame.h"
#include "Localisation.h"
#include "PitViewTypeConfigurator.h"
#include "SceneExtensions.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr std::string_view AIM_TIMER = "Aim";

// Places the hint beside the buttons in landscape. The panel is then low, and does not cover the distance to the pit.
void ArrangePanel(SceneObject& panel) {
  const bool isPortrait = DisplayOrientation::Instance().IsPortrait();
  const float rowCount = isPortrait ? 2 : 1;
  RectOf(panel).SetOffsetMax({-SCREEN_MARGIN, SCREEN_MARGIN + rowCount * TOUCH_SIZE + (rowCount + 1) * SCREEN_SPACING});
  auto& list = *panel.Get<ListLayout>();
  list.IsVertical = isPortrait;
  list.ExpandsWidth = !isPortrait;
}

}  // namespace

void CameraSurfaceTranslationControl::OnCreated() { _landscape = &SingletonOf<ISceneReferenceFrame>().GetLandscape(); }

void CameraSurfaceTranslationControl::OnEnabled() {
  StartTimer(std::string(AIM_TIMER), 0.01, 0.1, [this] { UpdatePosition(); });
}
void CameraSurfaceTranslationControl::OnDisabled() { CancelTimer(AIM_TIMER); }

void CameraSurfaceTranslationControl::UpdatePosition() {
  constexpr float MAX_RAY_LENGTH = 50;  // metres
  const SceneObject& camera = MainCamera();
  Vector3 hit;
  if (!_landscape->RaycastToHighPoly({camera.Position(), camera.Forward()}, MAX_RAY_LENGTH, hit)) {
    Position.reset();
    return;
  }
  const Vector3 offset = hit - camera.Position();
  if (std::hypot(offset.x, offset.z) <= MAX_TRANSLATION_DISTANCE) Position = hit;
}

void PitViewMovementScreen::OnCreated() {
  _pit = &SingletonOf<ScenePit>();
  _translationControl = &Object().GetOrAdd<CameraSurfaceTranslationControl>();
  Gesture->Moved.AddListener(this, &PitViewMovementScreen::PointerMoved);
}

void PitViewMovementScreen::PointerMoved(const PointerEvent& pointer) {
  if (!IsActiveAndEnabled()) return;
  const Vector3 offset = _pit->Configuration.Position - MainCamera().Position();
  if (!_swipeDistance) _swipeDistance = std::hypot(offset.x, offset.z);
  _placement = PitViewPlacementType::Swipes;
  const float millimetres = (pointer.Position.y - pointer.Previous.y) / PixelsPerMillimetre();
  _swipeDistance = std::clamp(*_swipeDistance + millimetres * SwipeSensitivity, 0.0f, MAX_TRANSLATION_DISTANCE);
}

void PitViewMovementScreen::OnEveryFrame() {
  Vector3& position = _pit->Configuration.Position;
  const bool followsCursor = _placement == PitViewPlacementType::Cursor || !_swipeDistance;
  PlaceButton->SetInteractable(!followsCursor || _translationControl->Position);
  if (followsCursor) {
    position = _translationControl->Position.value_or(PitViewTypeConfigurator::NO_PIT.Position);
    return;
  }
  const SceneObject& camera = MainCamera();
  const Vector3 point = camera.Position() + camera.HorizontalForward() * *_swipeDistance;
  position = point - UP * SingletonOf<ISceneReferenceFrame>().HeightAboveShownGround(point);
}

void BuildPitViewMovementScreen(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::SceneSwipes);
  auto& touchArea = AddImage(screen, "Area", CLEAR);  // receives the swipes that change the pit's distance
  RectOf(touchArea.Object()).Stretch();
  auto& movementScreen = root.Add<PitViewMovementScreen>();
  movementScreen.Gesture = &touchArea.Object().Add<PointerGesture>();

  SceneObject& panel = AddRoundedPanel(screen, "Panel", Background::Glass).Object();
  RectOf(panel).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetOffsetMin({SCREEN_MARGIN, SCREEN_MARGIN});
  auto& list = panel.Add<ListLayout>();
  list.Inside = {SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING};
  list.Spacing = SCREEN_SPACING;
  ArrangePanel(panel);
  DisplayOrientation::Instance().OrientationChanged.AddListener(&movementScreen,
                                                                [&panel](ScreenOrientation) { ArrangePanel(panel); });
  auto& hint = AddText(panel, "Hint", Localise("PitView/hint"),
                       FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre));
  constexpr Vector2 EQUAL_WIDTH{1, TOUCH_SIZE};  // gives the hint and the buttons the same width in landscape
  hint.Object().Add<LayoutElement>().PreferredSize = EQUAL_WIDTH;
  SceneObject& actions = AddRectangle(panel, "Actions");
  actions.Add<LayoutElement>().PreferredSize = EQUAL_WIDTH;
  auto& place = AddAction(actions, "Place", Localise("PitView/place"));
  RectOf(place.Object()).Stretch(0, 0, TOUCH_SIZE + SCREEN_SPACING, 0);
  place.Clicked.AddListener(&movementScreen, &PitViewMovementScreen::PlaceButtonClicked);
  movementScreen.PlaceButton = &place;
  auto& close = AddIconButton(actions, "Close", ICON_CLOSE, Background::Glass);
  RectOf(close.Object()).Place({1, 0.5f}, Vector2(TOUCH_SIZE));
  close.Clicked.AddListener(&movementScreen, &PitViewMovementScreen::CloseButtonClicked);
}

}  // namespace plom
