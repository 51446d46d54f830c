#include "InfoBubbleAdapters.h"

namespace plom {

void SceneToolsBubbleAdapter::Show(const ICursorState& hitObject, CalloutState) {
  Object().SetActive(true);
  Bubble->Show(hitObject);
}

void PlacemarkInfoBubbleAdapter::Show(const ICursorState& hitObject, CalloutState state) {
  Object().SetActive(true);
  _currentPlacement = nullptr;
  for (auto* placement : Object().GetAllInChildren<InfoBubblePlacement>(true))
    if (!_currentPlacement && placement->BubbleType == state)
      _currentPlacement = placement;
    else
      placement->Object().SetActive(false);
  if (!_currentPlacement) return;
  _currentPlacement->BubbleInstance().Show(hitObject);
  _currentPlacement->BubbleInstance().Visible(true);
}

void PlacemarkInfoBubbleAdapter::Hide() {
  if (_currentPlacement) _currentPlacement->BubbleInstance().Hide();
}

void PitViewBubbleAdapter::Show(const ICursorState& hitObject, CalloutState) {
  Object().SetActive(true);
  if (Bubble) Bubble->Show(hitObject);
}

void PitViewBubbleAdapter::SetMeasurementSystem(MeasurementSystem system) {
  if (Bubble) Bubble->SetMeasurementSystem(system);
}

}  // namespace plom
