#include "InfoBubbleAdapters.h"

namespace plom {

void SceneToolsBubbleAdapter::Show(const ICursorState& hitObject, CalloutState) {
  Object().SetActive(true);
  Bubble->Show(hitObject);
}

void PlacemarkInfoBubbleAdapter::Show(const ICursorState& hitObject, CalloutState state) {
  Object().SetActive(true);
  _current = nullptr;
  for (auto* placement : Object().GetAllInChildren<InfoBubblePlacement>(true))
    if (!_current && placement->BubbleType == state)
      _current = placement;
    else
      placement->Object().SetActive(false);
  if (!_current) return;
  _current->BubbleInstance().Show(hitObject);
  _current->BubbleInstance().Visible(true);
}

void PlacemarkInfoBubbleAdapter::Hide() {
  if (_current) _current->BubbleInstance().Hide();
}

void PitViewBubbleAdapter::Show(const ICursorState& hitObject, CalloutState) {
  Object().SetActive(true);
  if (Bubble) Bubble->Show(hitObject);
}

void PitViewBubbleAdapter::SetMeasurementSystem(MeasurementSystem system) {
  if (Bubble) Bubble->SetMeasurementSystem(system);
}

}  // namespace plom
