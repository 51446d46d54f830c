#include "PitViewMovementScreen.h"

#include "DisplayOrientation.h"
#include "ISceneReferenceFrame.h"
#include "Localisation.h"
#include "PitViewTypeConfigurator.h"
#include "SceneExtensions.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr std::string_view AIMING = "Aim";

// A lying phone has the hint beside the buttons, so that the distance to the pit stays in sight.
void ArrangePanel(SceneObject& panel) {
  const bool isPortrait = DisplayOrientation::Instance().IsPortrait();
  const float rows = isPortrait ? 2 : 1;
  RectOf(panel).SetOffsetMax({-SCREEN_MARGIN, SCREEN_MARGIN + rows * TOUCH_SIZE + (rows + 1) * SCREEN_SPACING});
  auto& list = *panel.Get<ListLayout>();
  list.IsVertical = isPortrait;
  list.ExpandsWidth = !isPortrait;
}

}  // namespace

void CameraSurfaceTranslationControl::OnCreated() { _landscape = &SingletonOf<ISceneReferenceFrame>().GetLandscape(); }

void CameraSurfaceTranslationControl::OnEnabled() {
  StartTimer(std::string(AIMING), 0.01, 0.1, [this] { Aim(); });
}
void CameraSurfaceTranslationControl::OnDisabled() { CancelTimer(AIMING); }

void CameraSurfaceTranslationControl::Aim() {
  constexpr float SIGHT = 50;  // metres
  const SceneObject& camera = MainCamera();
  Vector3 hit;
  if (!_landscape->RaycastToHighPoly({camera.Position(), camera.Forward()}, SIGHT, hit)) {
    Position.reset();
    return;
  }
  const Vector3 away = hit - camera.Position();
  if (std::hypot(away.x, away.z) <= MAX_TRANSLATION_DISTANCE) Position = hit;
}

void PitViewMovementScreen::OnCreated() {
  _pit = &SingletonOf<ScenePit>();
  _translationControl = &Object().GetOrAdd<CameraSurfaceTranslationControl>();
  Gesture->Moved.AddListener(this, &PitViewMovementScreen::PointerMoved);
}

void PitViewMovementScreen::PointerMoved(const PointerEvent& finger) {
  if (!IsActiveAndEnabled()) return;
  const Vector3 away = _pit->Configuration.Position - MainCamera().Position();
  if (!_swipeDistance) _swipeDistance = std::hypot(away.x, away.z);  // along the ground, as it is counted from then on
  _placement = PitViewPlacementType::Swipes;
  const float way = (finger.Position.y - finger.Previous.y) / PixelsPerMillimetre();
  _swipeDistance = std::clamp(*_swipeDistance + way * SwipeSensitivity, 0.0f, MAX_TRANSLATION_DISTANCE);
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
  const Vector3 place = camera.Position() + camera.HorizontalForward() * *_swipeDistance;
  position = place - UP * SingletonOf<ISceneReferenceFrame>().HeightAboveShownGround(place);
}

void BuildPitViewMovementScreen(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::SceneSwipes);
  auto& area = AddImage(screen, "Area", CLEAR);  // takes the fingers
  RectOf(area.Object()).Stretch();
  auto& movement = root.Add<PitViewMovementScreen>();
  movement.Gesture = &area.Object().Add<PointerGesture>();

  SceneObject& plate = AddRoundedPanel(screen, "Panel", Background::Glass).Object();
  RectOf(plate).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetOffsetMin({SCREEN_MARGIN, SCREEN_MARGIN});
  auto& list = plate.Add<ListLayout>();
  list.Inside = {SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING};
  list.Spacing = SCREEN_SPACING;
  ArrangePanel(plate);
  DisplayOrientation::Instance().OrientationChanged.AddListener(&movement,
                                                                [&plate](ScreenOrientation) { ArrangePanel(plate); });
  auto& hint = AddText(plate, "Hint", Localise("PitView/hint"),
                       FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre));
  constexpr Vector2 HALF_OR_WHOLE{1, TOUCH_SIZE};  // of the width
  hint.Object().Add<LayoutElement>().PreferredSize = HALF_OR_WHOLE;
  SceneObject& actions = AddRectangle(plate, "Actions");
  actions.Add<LayoutElement>().PreferredSize = HALF_OR_WHOLE;
  auto& place = AddAction(actions, "Place", Localise("PitView/place"));
  RectOf(place.Object()).Stretch(0, 0, TOUCH_SIZE + SCREEN_SPACING, 0);
  place.Clicked.AddListener(&movement, &PitViewMovementScreen::PlaceButtonClicked);
  movement.PlaceButton = &place;
  auto& close = AddIconButton(actions, "Close", ICON_CLOSE, Background::Glass);
  RectOf(close.Object()).Place({1, 0.5f}, Vector2(TOUCH_SIZE));
  close.Clicked.AddListener(&movement, &PitViewMovementScreen::CloseButtonClicked);
}

}  // namespace plom
