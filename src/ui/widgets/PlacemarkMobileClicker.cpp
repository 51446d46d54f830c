#include "PlacemarkMobileClicker.h"

#include "IPlacemarkSelector.h"
#include "TapGesture.h"

namespace plom {

// Reports the tap, then selects the placemark or model. Highlighted copies have no PlacemarkController to select.
void PlacemarkMobileClicker::OnInputClicked() const {
  OnPlacemarkClickRequested.Invoke();
  if (PlacemarkController) SelectPlacemarkOrModel(*PlacemarkController);
}

void ListenForTaps(SceneObject& root) {
  auto& taps = root.GetOrAdd<TapGesture>();
  taps.Tapped.AddListener(&taps, [&taps](const PointerEvent&, int) {
    const SceneObject* target = taps.Target().Get();
    const auto* clicker = target ? target->GetInParents<PlacemarkMobileClicker>() : nullptr;
    if (clicker) clicker->OnInputClicked();
  });
}

}  // namespace plom
