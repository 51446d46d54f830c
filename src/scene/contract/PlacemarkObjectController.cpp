#include "PlacemarkObjectController.h"

#include "PlacemarkController.h"
#include "PlacemarkInformationHelper.h"

namespace plom {
void PlacemarkObjectController::OnFirstFrame() {
  const auto* informationHelper = Object().Get<PlacemarkInformationHelper>();
  _placemarkObject = informationHelper->PlacemarkObject;
  for (const Ref<SceneObject>& part :
       {informationHelper->PlacemarkObject, informationHelper->PlacemarkProjectionObject})
    if (part) AddFocusListener(*part, *this);
}

// Shows or hides the object after a short delay. Uses a timer, because a routine would stop if the whole scene is
// hidden.
void PlacemarkObjectController::ShowOrHideObject(bool isFocused) {
  constexpr double FOCUS_DELAY_SECONDS = 0.5;  // ignores objects that the cursor only passes over
  StartTimer("Object", FOCUS_DELAY_SECONDS, [this, isFocused] {
    if (!_placemarkObject) return;
    const auto* controller = _placemarkObject->Get<PlacemarkController>();
    _placemarkObject->SetActive(isFocused && !(controller && controller->HasHighlightedCopy()));
  });
}

}  // namespace plom
