/*
 * Showing a bubble first activates the adapter's object and then hands the cursor state to the
 * bubble itself. The adapters for the scene tools and the pit view ignore the callout state,
 * whereas the placemark adapter uses it to choose one of its children.
 */
#include "InfoBubbleAdapters.h"

namespace plom {

void SceneToolsBubbleAdapter::Show(const ICursorState& hitObject, CalloutState) {
  Object().SetActive(true);
  Bubble->Show(hitObject);
}

void PlacemarkInfoBubbleAdapter::Show(const ICursorState& hitObject, CalloutState state) {
  Object().SetActive(true);
  _currentBubblePlacement = nullptr;
  // The first child with a matching type wins. The rest are deactivated, even a second match.
  for (auto* placement : Object().GetAllInChildren<InfoBubblePlacement>(true))
    if (!_currentBubblePlacement && placement->BubbleType == state)
      _currentBubblePlacement = placement;
    else
      placement->Object().SetActive(false);
  if (!_currentBubblePlacement) return;
  _currentBubblePlacement->BubbleInstance().Show(hitObject);
  _currentBubblePlacement->BubbleInstance().Visible(true);
}

void PlacemarkInfoBubbleAdapter::Hide() {
  if (_currentBubblePlacement) _currentBubblePlacement->BubbleInstance().Hide();
}

void PitViewBubbleAdapter::Show(const ICursorState& hitObject, CalloutState) {
  Object().SetActive(true);
  if (Bubble) Bubble->Show(hitObject);
}

void PitViewBubbleAdapter::SetMeasurementSystem(MeasurementSystem system) {
  if (Bubble) Bubble->SetMeasurementSystem(system);
}

}  // namespace plom
