#include "PlacemarkMobileClicker.h"

#include "IPlacemarkSelector.h"
#include "TapGesture.h"

namespace plom {

// Raises OnPlacemarkClickRequested, and then selects the placemark or model. PlacemarkController is null if the user
// taps the coloured copy of a highlighted placemark.
void PlacemarkMobileClicker::OnInputClicked() const {
  OnPlacemarkClickRequested.Invoke();
  if (PlacemarkController) SelectPlacemarkOrModel(*PlacemarkController);
}

void SelectPlacemarksOnTap(SceneObject& root) {
  auto& tapGesture = root.GetOrAdd<TapGesture>();
  tapGesture.Tapped.AddListener(&tapGesture, [&tapGesture](const PointerEvent&, int) {
    const SceneObject* tappedObject = tapGesture.PressedObject().Get();
    const auto* clicker = tappedObject ? tappedObject->GetInParents<PlacemarkMobileClicker>() : nullptr;
    if (clicker) clicker->OnInputClicked();
  });
}

}  // namespace plom
