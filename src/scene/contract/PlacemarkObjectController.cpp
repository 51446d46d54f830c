#include "PlacemarkObjectController.h"

#include "PlacemarkController.h"
#include "PlacemarkInformationHelper.h"

namespace plom {
namespace {

constexpr double DELAY_SECONDS = 0.5;  // what the eye only passes over stays as it is

Routine ShowLater(Ref<SceneObject> object, bool isShown) {
  co_yield Seconds{DELAY_SECONDS};
  if (!object) co_return;
  const auto* controller = object->Get<PlacemarkController>();
  object->SetActive(isShown && !(controller && controller->HasHighlightedCopy()));
}

}  // namespace

void PlacemarkObjectController::OnFirstFrame() {
  const auto* information = Object().Get<PlacemarkInformationHelper>();
  _placemarkObject = information->PlacemarkObject;
  for (const Ref<SceneObject>& part : {information->PlacemarkObject, information->PlacemarkProjectionObject})
    if (part) FollowFocus(*part, *this);
}

void PlacemarkObjectController::ChangeFocus(bool isFocused) {
  _changing.Stop();
  _changing = StartRoutine(ShowLater(_placemarkObject, isFocused));
}

}  // namespace plom
