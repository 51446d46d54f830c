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

// A timer, as the whole scene may be hidden meanwhile.
void PlacemarkObjectController::ChangeFocus(bool isFocused) {
  constexpr double DELAY_SECONDS = 0.5;  // what the eye only passes over stays as it is
  StartTimer("Object", DELAY_SECONDS, [this, isFocused] {
    if (!_placemarkObject) return;
    const auto* controller = _placemarkObject->Get<PlacemarkController>();
    _placemarkObject->SetActive(isFocused && !(controller && controller->HasHighlightedCopy()));
  });
}

}  // namespace plom
