#include "PlacemarkObjectController.h"

#include "PlacemarkController.h"
#include "PlacemarkInformationHelper.h"

namespace plom {
void PlacemarkObjectController::OnFirstFrame() {
  const auto* information = Object().Get<PlacemarkInformationHelper>();
  _placemarkObject = information->PlacemarkObject;
  for (const Ref<SceneObject>& part : {information->PlacemarkObject, information->PlacemarkProjectionObject})
    if (part) AddFocusListener(*part, *this);
}

// Uses a timer, because a routine would stop if the whole scene is hidden.
void PlacemarkObjectController::ChangeFocus(bool isFocused) {
  constexpr double DELAY_SECONDS = 0.5;  // ignores objects that the cursor only passes over
  StartTimer("Object", DELAY_SECONDS, [this, isFocused] {
    if (!_placemarkObject) return;
    const auto* controller = _placemarkObject->Get<PlacemarkController>();
    _placemarkObject->SetActive(isFocused && !(controller && controller->HasHighlightedCopy()));
  });
}

}  // namespace plom
