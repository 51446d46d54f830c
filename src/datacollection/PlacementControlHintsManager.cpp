#include "PlacementControlHintsManager.h"

#include "Localisation.h"

namespace plom {
namespace {

// The term of a hint, or none: what the camera does explains itself.
const char* HintFor(PlacementControlType control, PlacementType placementType, bool isExistingObject) {
  if (control == PlacementControlType::Camera) return nullptr;
  if (control == PlacementControlType::Auto)
    return isExistingObject ? "DataCollection/tap_a_corner" : "DataCollection/walk_along";
  if (placementType == PlacementType::None)
    return isExistingObject ? "DataCollection/tap_then_drag" : "DataCollection/tap_to_move";
  return placementType == PlacementType::Elevation ? "DataCollection/drag_to_lift" : "DataCollection/drag_to_move";
}

}  // namespace

void PlacementControlHintsManager::Reset(bool isExistingObject) {
  _isExistingObject = isExistingObject;
  _dismissed.clear();
  _current = nullptr;
  _place.clear();
}

void PlacementControlHintsManager::ShowHint(PlacementControlType control, PlacementType placementType) {
  _current = HintFor(control, placementType, _isExistingObject);
  Show();
}

void PlacementControlHintsManager::ShowPlaceText(std::string place) {
  if (place == _place) return;
  _place = std::move(place);
  Show();
}

void PlacementControlHintsManager::Show() {
  const bool isHinted = _current && !_dismissed.contains(_current);
  Object().SetActive(isHinted || !_place.empty());
  if (Object().IsActiveSelf()) Text->SetText(_place.empty() ? Localise(_current) : _place);
}

void PlacementControlHintsManager::Dismiss() {
  if (!Object().IsActiveSelf()) return;
  _dismissed.insert(_current);
  Show();
}

}  // namespace plom
