#include "InfoBubbleController.h"

#include "IPlacemarkSelector.h"
#include "PlacemarkBubble.h"
#include "Screens.h"
#include "TagInfoBubble.h"

namespace plom {
namespace {
constexpr std::string_view TAG_OBJECTS = "MobileTag";
}

bool GazedObjectIdentifier::IsGazeToPlacemark(const SceneObject* hitObject) {
  return PlacemarkOf(hitObject) != nullptr;
}

InfoBubbleState GazedObjectIdentifier::GetStateAccordingToGazedObject(const ICursorState& cursorState) {
  const Ref<SceneObject> hit = cursorState.HitObject();
  if (!hit) return InfoBubbleState::SceneToolsBubble;
  if (IsGazeToPlacemark(hit.Get())) return InfoBubbleState::PlacemarkInfoBubble;
  if (hit->GetInParents<PitViewTarget>()) return InfoBubbleState::PitViewInfoBubble;
  return hit->Tag() == TAG_OBJECTS ? InfoBubbleState::TagInfoBubble : InfoBubbleState::SceneToolsBubble;
}

void InfoBubbleController::OnCreated() {
  const auto forward = [this](Event<>& source, const Event<>& target) {
    source.AddListener(this, [&target] { target.Invoke(); });
  };
  forward(SceneBubbleAdapter->Bubble->OnSceneLayersMenuRequested, OnSceneLayersMenuRequested);
  forward(SceneBubbleAdapter->Bubble->OnToolsRequested, OnToolsRequested);
  SceneBubbleAdapter->PlacemarkSelectionEvent.AddListener(this, &InfoBubbleController::OnPlacemarkSelectRequested);
  for (auto* bubble : PlacemarkBubbleAdapter->Object().GetAllInChildren<PlacemarkBubble>(true))
    forward(bubble->PlacemarkSelectionEvent, SceneBubbleAdapter->PlacemarkSelectionEvent);
  Switcher->Init(*SceneBubbleAdapter, *PlacemarkBubbleAdapter, *TagBubbleAdapter, *PitViewBubbleAdapter);
}

void InfoBubbleController::Init(const Ref<ICursorState>& cursorState, CalloutState anchor) {
  _cursorState = cursorState;
  _currentCalloutState = anchor;
  _isGazingAtObject.reset();
}

void InfoBubbleController::AddPitViewBubble(IPitViewBubble& bubble) {
  PitViewBubbleAdapter->Bubble = &bubble;
  bubble.SetMeasurementSystem(_measurementSystem);
  bubble.OnCloseButtonClicked.AddListener(this, [this] { OnClosePitViewRequested.Invoke(); });
  bubble.OnPitViewConfigurationRequested.AddListener(this, [this] { OnPitViewConfigurationRequested.Invoke(); });
}

void InfoBubbleController::OnEveryFrame() {
  if (!_isVisible || !_isAutoSelectBubble || !_cursorState || !IsNeedToUpdate()) return;
  const bool showsAtOnce = !_isGazingAtObject;  // no delay if the bubbles are invalid, as after closing the pit view
  _currentHitObject = _cursorState->HitObject();
  _isGazingAtObject = _cursorState->IsGazingAtObject();
  SwitchBubble(CurrentBubbleState());
  if (showsAtOnce) Switcher->SwitchNow();
}

bool InfoBubbleController::IsNeedToUpdate() const {
  return _isGazingAtObject != _cursorState->IsGazingAtObject() || _currentHitObject != _cursorState->HitObject();
}

InfoBubbleState InfoBubbleController::CurrentBubbleState() const {
  return _cursorState->IsGazingAtObject() ? GazedObjectIdentifier::GetStateAccordingToGazedObject(*_cursorState)
                                          : _defaultState;
}

void InfoBubbleController::EnableBubble(InfoBubbleState state) { SwitchBubble(state); }

void InfoBubbleController::SetDefaultState(InfoBubbleState state) {
  _defaultState = state;
  _isGazingAtObject.reset();
}

void InfoBubbleController::SetPlacemarkBubbleState(CalloutState state) {
  _currentCalloutState = state;
  SwitchBubble(CurrentBubbleState());
}

void InfoBubbleController::SetMeasurementSystem(MeasurementSystem measurement) {
  _measurementSystem = measurement;
  PitViewBubbleAdapter->SetMeasurementSystem(measurement);
}

void InfoBubbleController::Show(bool isVisible) {
  if (isVisible && !_isVisible) _isGazingAtObject.reset();
  _isVisible = isVisible;
  Object().Get<Canvas>()->SetEnabled(isVisible);
}

// Selects the object that the bubble describes. The cursor may already be on another object.
void InfoBubbleController::OnPlacemarkSelectRequested() {
  if (PlacemarkController* described = PlacemarkOf(Switcher->DescribedObject().Get()))
    SelectPlacemarkOrModel(*described);
}

void BuildInfoBubble(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::SceneControls);
  const auto addArea = [&](const char* name) -> SceneObject& {
    SceneObject& area = AddRectangle(screen, name);
    RectOf(area).Stretch();
    area.SetActive(false);
    return area;
  };
  SceneObject& tools = addArea("Scene");
  auto& toolsAdapter = tools.Add<SceneToolsBubbleAdapter>();
  toolsAdapter.Bubble = &AddSceneToolsBubble(tools);
  SceneObject& placemark = addArea("Placemark");
  AddBubblePlaces(placemark, &BuildPlacemakInfoBubble);
  SceneObject& tag = addArea("Tag");
  AddBubblePlaces(tag, &BuildTagInfoBubble);

  auto& switcher = root.Add<InfoBubbleSwitcher>();
  auto& controller = root.Add<InfoBubbleController>();
  controller.SceneBubbleAdapter = &toolsAdapter;
  controller.PlacemarkBubbleAdapter = &placemark.Add<PlacemarkInfoBubbleAdapter>();
  controller.TagBubbleAdapter = &tag.Add<PlacemarkInfoBubbleAdapter>();
  controller.PitViewBubbleAdapter = &addArea("PitView").Add<PitViewBubbleAdapter>();
  controller.Switcher = &switcher;
}

}  // namespace plom
