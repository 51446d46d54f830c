/*
 * Keeps the current selection in two fields, one for a placemark and one for a building model.
 * Both ways to select with events first call DeselectPlacemark(), so listeners hear of the old
 * selection's end before the new one starts.
 */
#include "PlacemarkSelector.h"

#include "LogManager.h"
#include "PlacemarkColours.h"
#include "SymbolsCache.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr const char* HIGHLIGHT_SHADER = "Selection";

ILog& Log() {
  static const LogPtr log = LogManager::GetLogger<PlacemarkSelector>();
  return *log;
}

}  // namespace

void PlacemarkSelector::SelectPlacemark(const PlacemarkRefPtr& placemark) {
  ThrowIfEmpty(placemark, "placemark");
  const PlacemarkPtr record = placemark->PlacemarkViewModel;
  Log().LogInfoFormat("Select placemark with id {0}.", record->Id);
  DeselectPlacemark();
  SelectWithoutEvents(placemark);
  OnPlacemarkSelected.Invoke(record);
}

// Does not undo an earlier highlight, so SelectPlacemark() deselects first. The placemark and its
// controller must not be null.
void PlacemarkSelector::SelectWithoutEvents(const PlacemarkRefPtr& placemark) {
  _selectedPlacemark = placemark;
  const PlacemarkBaseDataViewModel& record = *placemark->PlacemarkViewModel;
  placemark->PlacemarkController->HighlightObject(HexToColor(ColourOrFallback(record, record.MainColor)),
                                                  HIGHLIGHT_SHADER);
}

void PlacemarkSelector::SelectBimModel(PlacemarkController& placemarkController) {
  Log().LogInfoFormat("Select bim model with id {0}.", placemarkController.PlacemarkViewModel->Id);
  DeselectPlacemark();
  _selectedBimModel = &placemarkController;
  OnPlacemarkSelected.Invoke(placemarkController.PlacemarkViewModel);
}

void PlacemarkSelector::DeselectPlacemark() {
  // Without a selection no event is raised, so a repeated call has no effect.
  if (!_selectedPlacemark && !_selectedBimModel) return;
  // The component of the selected object. Null if the object was destroyed, for example by a new load of the scene.
  const Ref<PlacemarkController> controller =
      _selectedPlacemark ? _selectedPlacemark->PlacemarkController : _selectedBimModel;
  // Cleared before the event, so that a listener who asks for the selection gets null, and a
  // nested call returns at once.
  _selectedPlacemark = nullptr;
  _selectedBimModel = nullptr;
  if (controller) controller->UndoHighlightObject();
  OnPlacemarkDeselected.Invoke();
}

}  // namespace plom
