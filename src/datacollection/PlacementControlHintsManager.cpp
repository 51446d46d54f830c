#include "PlacementControlHintsManager.h"

#include "Localisation.h"

namespace plom {
namespace {

// The term of a hint, or none: what the camera does explains itself.
const char* HintFor(PlacementControlType control, PlacementType placementType) {
  if (placementType == PlacementType::None) return "DataCollection/tap_to_move";
  if (control != PlacementControlType::Hand) return nullptr;
  return placementType == PlacementType::Elevation ? "DataCollection/drag_to_lift" : "DataCollection/drag_to_move";
}

}  // namespace

void PlacementControlHintsManager::Reset() {
  _dismissed.clear();
  _current = nullptr;
}

void PlacementControlHintsManager::ShowHint(PlacementControlType control, PlacementType placementType) {
  _current = HintFor(control, placementType);
  const bool isShown = _current && !_dismissed.contains(_current);
  Object().SetActive(isShown);
  if (isShown) Text->SetText(Localise(_current));
}

void PlacementControlHintsManager::Dismiss() {
  if (!Object().IsActiveSelf()) return;
  _dismissed.insert(_current);
  Object().SetActive(false);
}

}  // namespace plom
