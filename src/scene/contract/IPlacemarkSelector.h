// Selects one placemark or building model.
#pragma once

#include "PlacemarkRef.h"
#include "TypedEvents.h"

namespace plom {

class IPlacemarkSelector {
 public:
  virtual ~IPlacemarkSelector() = default;
  PlacemarkSelectedEvent OnPlacemarkSelected;
  Event<> OnPlacemarkDeselected;

  virtual PlacemarkRefPtr GetCurrentPlacemark() const = 0;          // null if no placemark is selected
  virtual Ref<PlacemarkController> GetCurrentBimModel() const = 0;  // null if no model is selected
  // Select a placemark or a building model. First, the previous selection of either kind ends.
  virtual void SelectPlacemark(const PlacemarkRefPtr& placemark) = 0;
  virtual void SelectBimModel(PlacemarkController& placemarkController) = 0;
  virtual void DeselectPlacemark() = 0;
};

// Selects the placemark or building model that has this component.
void SelectPlacemarkOrModel(PlacemarkController& controller);

}  // namespace plom
