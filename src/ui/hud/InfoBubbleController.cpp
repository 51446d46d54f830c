/*
 * Decides which kind of bubble fits the object under the cursor and asks the switcher to show it.
 * OnEveryFrame() compares the cursor with the values it stored at the last change and acts only on
 * a difference. An empty _isGazingAtObject forces such a difference, which is how Init(),
 * SetDefaultState() and Show() request a refresh without touching the switcher. Taps travel the
 * other way: events of the bubbles are passed on to the controller's own events or to the
 * selection of a placemark.
 */
#include "InfoBubbleController.h"

#include "IPlacemarkSelector.h"
#include "PlacemarkBubble.h"
#include "Screens.h"
#include "TagInfoBubble.h"

namespace plom {
namespace {
constexpr std::string_view TAG_MARKER_OBJECT_TAG = "MobileTag";
}

bool GazedObjectIdentifier::IsGazeToPlacemark(const SceneObject* hitObject) {
  return PlacemarkOf(hitObject) != nullptr;
}

// The order of the checks is the priority: an object that belongs to a placemark counts as one
// even if it is also inside a pit view target or has the tag of a marker. Whatever is not
// recognised gets the bar with the tools.
InfoBubbleState GazedObjectIdentifier::GetStateAccordingToGazedObject(const ICursorState& cursorState) {
  const Ref<SceneObject> hitObject = cursorState.HitObject();
  if (!hitObject) return InfoBubbleState::SceneToolsBubble;
  if (IsGazeToPlacemark(hitObject.Get())) return InfoBubbleState::PlacemarkInfoBubble;
  if (hitObject->GetInParents<PitViewTarget>()) return InfoBubbleState::PitViewInfoBubble;
  return hitObject->Tag() == TAG_MARKER_OBJECT_TAG ? InfoBubbleState::TagInfoBubble : InfoBubbleState::SceneToolsBubble;
}

// Needs the adapters that BuildInfoBubble() assigns after it has added this component, so it must
// not run before that function has finished.
void InfoBubbleController::OnCreated() {
  const auto forwardEvent = [this](Event<>& source, const Event<>& target) {
    source.AddListener(this, [&target] { target.Invoke(); });
  };
  forwardEvent(SceneBubbleAdapter->Bubble->OnSceneLayersMenuRequested, OnSceneLayersMenuRequested);
  forwardEvent(SceneBubbleAdapter->Bubble->OnToolsRequested, OnToolsRequested);
  SceneBubbleAdapter->PlacemarkSelectionEvent.AddListener(this, &InfoBubbleController::OnPlacemarkSelectRequested);
  // A tap on a placemark's bubble takes two steps: it raises the adapter's event, whose listener
  // above then calls OnPlacemarkSelectRequested(). Bubbles that are added as children later are
  // not connected.
  for (auto* bubble : PlacemarkBubbleAdapter->Object().GetAllInChildren<PlacemarkBubble>(true))
    forwardEvent(bubble->PlacemarkSelectionEvent, SceneBubbleAdapter->PlacemarkSelectionEvent);
  BubbleSwitcher->Init(*SceneBubbleAdapter, *PlacemarkBubbleAdapter, *TagBubbleAdapter, *PitViewBubbleAdapter);
}

void InfoBubbleController::Init(const Ref<ICursorState>& cursorState, CalloutState anchor) {
  _cursorState = cursorState;
  _currentCalloutState = anchor;
  _isGazingAtObject.reset();
}

void InfoBubbleController::AddPitViewBubble(IPitViewBubble& bubble) {
  PitViewBubbleAdapter->Bubble = &bubble;
  // The adapter drops a measurement system that arrives while it has no bubble, so the stored one
  // is applied here.
  bubble.SetMeasurementSystem(_measurementSystem);
  bubble.OnCloseButtonClicked.AddListener(this, [this] { OnClosePitViewRequested.Invoke(); });
  bubble.OnPitViewConfigurationRequested.AddListener(this, [this] { OnPitViewConfigurationRequested.Invoke(); });
}

void InfoBubbleController::OnEveryFrame() {
  if (!_isVisible || !_isAutoSelectBubble || !_cursorState || !IsNeedToUpdate()) return;
  // Must be read before _isGazingAtObject is assigned below, which ends the outdated state.
  const bool skipsDelay = !_isGazingAtObject;  // the bubbles are outdated, for example after the pit view was closed
  _currentHitObject = _cursorState->HitObject();
  _isGazingAtObject = _cursorState->IsGazingAtObject();
  SwitchBubble(CurrentBubbleState());
  // SwitchBubble() has just started the delay with the new request. This call cancels the timer
  // and shows that same request at once.
  if (skipsDelay) BubbleSwitcher->SwitchBubblesNow();
}

// An empty optional is unequal to both true and false, so outdated bubbles need an update wherever
// the cursor is. The caller must have checked that _cursorState is set.
bool InfoBubbleController::IsNeedToUpdate() const {
  return _isGazingAtObject != _cursorState->IsGazingAtObject() || _currentHitObject != _cursorState->HitObject();
}

InfoBubbleState InfoBubbleController::CurrentBubbleState() const {
  return _cursorState->IsGazingAtObject() ? GazedObjectIdentifier::GetStateAccordingToGazedObject(*_cursorState)
                                          : _defaultState;
}

void InfoBubbleController::EnableBubble(InfoBubbleState state) { SwitchBubble(state); }

// The default state also tells SwitchBubble() whether the pit view is open. The reset therefore
// matters even while the cursor stays on one object, because the bar beside its bubble may have to
// change.
void InfoBubbleController::SetDefaultState(InfoBubbleState state) {
  _defaultState = state;
  _isGazingAtObject.reset();
}

// Takes effect after the switcher's delay, unlike a new default state. Init() must have been
// called, because the cursor state is read here.
void InfoBubbleController::SetPlacemarkBubbleState(CalloutState state) {
  _currentCalloutState = state;
  SwitchBubble(CurrentBubbleState());
}

void InfoBubbleController::SetMeasurementSystem(MeasurementSystem measurement) {
  _measurementSystem = measurement;
  PitViewBubbleAdapter->SetMeasurementSystem(measurement);
}

void InfoBubbleController::Show(bool isVisible) {
  // No updates happen while hidden, so the bubbles may describe an object that the cursor has
  // left. Repeated calls with true do not force a refresh.
  if (isVisible && !_isVisible) _isGazingAtObject.reset();
  _isVisible = isVisible;
  Object().Get<Canvas>()->SetEnabled(isVisible);
}

// Selects the object that the bubble describes. The cursor may already be on another object.
void InfoBubbleController::OnPlacemarkSelectRequested() {
  if (PlacemarkController* describedPlacemark = PlacemarkOf(BubbleSwitcher->DescribedObject().Get()))
    SelectPlacemarkOrModel(*describedPlacemark);
}

void BuildInfoBubble(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::SceneControls);
  const auto addAdapterArea = [&](const char* name) -> SceneObject& {
    SceneObject& area = AddRectangle(screen, name);
    RectOf(area).FillParent();
    // The area stays inactive until its adapter's Show() activates it.
    area.SetActive(false);
    return area;
  };
  SceneObject& toolsArea = addAdapterArea("Scene");
  auto& toolsAdapter = toolsArea.Add<SceneToolsBubbleAdapter>();
  toolsAdapter.Bubble = &AddSceneToolsBubble(toolsArea);
  SceneObject& placemarkArea = addAdapterArea("Placemark");
  AddCalloutBubbles(placemarkArea, &BuildPlacemakInfoBubble);
  SceneObject& tagArea = addAdapterArea("Tag");
  AddCalloutBubbles(tagArea, &BuildTagInfoBubble);

  auto& switcher = root.Add<InfoBubbleSwitcher>();
  auto& controller = root.Add<InfoBubbleController>();
  controller.SceneBubbleAdapter = &toolsAdapter;
  controller.PlacemarkBubbleAdapter = &placemarkArea.Add<PlacemarkInfoBubbleAdapter>();
  controller.TagBubbleAdapter = &tagArea.Add<PlacemarkInfoBubbleAdapter>();
  controller.PitViewBubbleAdapter = &addAdapterArea("PitView").Add<PitViewBubbleAdapter>();
  controller.BubbleSwitcher = &switcher;
}

}  // namespace plom
