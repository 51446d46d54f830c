// Shows bubbles over the scene. They describe the object under the cursor, which is at the centre of the screen, or
// contain the buttons for the scene's tools.
#pragma once

#include "Canvas.h"
#include "IPlacemarkSelector.h"
#include "InfoBubbleSwitcher.h"

namespace plom {

struct GazedObjectIdentifier {
  static InfoBubbleState GetStateAccordingToGazedObject(const ICursorState& cursorState);
  static bool IsGazeToPlacemark(const SceneObject* hitObject);
};

class InfoBubbleController : public Component {
 public:
  // BuildInfoBubble() sets these members. The pit view's bubble is added later, as a child of PitViewBubbleAdapter's
  // object.
  Ref<SceneToolsBubbleAdapter> SceneBubbleAdapter;
  Ref<PlacemarkInfoBubbleAdapter> PlacemarkBubbleAdapter, TagBubbleAdapter;
  Ref<plom::PitViewBubbleAdapter> PitViewBubbleAdapter;
  Ref<InfoBubbleSwitcher> BubbleSwitcher;

  Event<> OnSceneLayersMenuRequested, OnToolsRequested, OnClosePitViewRequested, OnPitViewConfigurationRequested;

  void Init(const Ref<ICursorState>& cursorState, CalloutState anchor);  // anchor: the callout option
  void AddPitViewBubble(IPitViewBubble& bubble);

  void EnableBubble(InfoBubbleState state);          // shows this kind of bubble after a short delay
  void SetDefaultState(InfoBubbleState state);       // shown while the cursor is not on an object
  void SetPlacemarkBubbleState(CalloutState state);  // changes the callout option
  void SetMeasurementSystem(MeasurementSystem measurement);
  // Enables or disables the button that opens the tools.
  void SwitchToolsButtonState(bool isActive) { SceneBubbleAdapter->SwitchToolsButtonState(isActive); }
  void Show(bool isVisible);
  void Hide() { Show(false); }
  bool IsShown() const { return _isVisible; }
  // Sets whether the bubbles change when the cursor reaches another object.
  void UseAutoSelectBubble(bool isAutoSelect) { _isAutoSelectBubble = isAutoSelect; }
  void OnPlacemarkSelectRequested();  // selects the object that the bubble describes

  void OnCreated() override;
  void OnEveryFrame() override;

 private:
  bool IsNeedToUpdate() const;  // true if the cursor is on another object, or the bubbles are outdated
  InfoBubbleState CurrentBubbleState() const;
  void SwitchBubble(InfoBubbleState state) {
    const bool isPitViewOpen = _defaultState == InfoBubbleState::PitViewInfoBubble;
    BubbleSwitcher->SwitchBubble(_cursorState, state, _currentCalloutState, isPitViewOpen);
  }

  Ref<ICursorState> _cursorState;
  CalloutState _currentCalloutState = CalloutState::None;
  MeasurementSystem _measurementSystem = MeasurementSystem::Metric;
  InfoBubbleState _defaultState = InfoBubbleState::SceneToolsBubble;
  bool _isVisible = true;
  bool _isAutoSelectBubble = true;
  Ref<SceneObject> _currentHitObject;
  std::optional<bool> _isGazingAtObject;  // empty if the bubbles are outdated
};

void BuildInfoBubble(SceneObject& root);

}  // namespace plom
