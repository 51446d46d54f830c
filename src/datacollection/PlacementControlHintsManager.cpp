#include "PlacementControlHintsManager.h"

#include "Localisation.h"

namespace plom {
namespace {

// Returns the localisation key of the hint. Null for the camera, which needs no hint.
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
  _positionHint.clear();
}

void PlacementControlHintsManager::ShowHint(PlacementControlType control, PlacementType placementType) {
  _currentHintKey = FindHintKey(control, placementType, _isExistingObject);
  UpdateHint();
}

void PlacementControlHintsManager::ShowPositionHint(std::string text) {
  if (text == _positionHint) return;
  _positionHint = std::move(text);
  UpdateHint();
}

void PlacementControlHintsManager::UpdateHint() {
  const bool isHintVisible = _currentHintKey && !_dismissedHintKeys.contains(_currentHintKey);
  Object().SetActive(isHintVisible || !_positionHint.empty());
  if (Object().IsActiveSelf()) Text->SetText(_positionHint.empty() ? Localise(_currentHintKey) : _positionHint);
}

void PlacementControlHintsManager::DismissHint() {
  if (!Object().IsActiveSelf()) return;
  _dismissedHintKeys.insert(_currentHintKey);
  UpdateHint();
}

}  // namespace plom
