#include "PlacementControlHintsManager.h"

#include "Localisation.h"

namespace plom {
namespace {

// Returns the localisation key of the hint. Null while the pointer follows the camera, because this needs no hint.
const char* FindHintKey(PlacementControlType control, PlacementType placementType, bool isExistingObject) {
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
  _dismissedHintKeys.clear();
  _currentHintKey = nullptr;
  _distanceHint.clear();
}

void PlacementControlHintsManager::ShowHint(PlacementControlType control, PlacementType placementType) {
  _currentHintKey = FindHintKey(control, placementType, _isExistingObject);
  UpdateHint();
}

void PlacementControlHintsManager::ShowDistanceHint(std::string text) {
  if (text == _distanceHint) return;
  _distanceHint = std::move(text);
  UpdateHint();
}

void PlacementControlHintsManager::UpdateHint() {
  const bool isHintVisible = _currentHintKey && !_dismissedHintKeys.contains(_currentHintKey);
  Object().SetActive(isHintVisible || !_distanceHint.empty());
  if (Object().IsActiveSelf()) Text->SetText(_distanceHint.empty() ? Localise(_currentHintKey) : _distanceHint);
}

void PlacementControlHintsManager::DismissHint() {
  if (!Object().IsActiveSelf()) return;
  _dismissedHintKeys.insert(_currentHintKey);
  UpdateHint();
}

}  // namespace plom
