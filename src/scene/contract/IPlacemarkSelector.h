// The one thing that is selected: a placemark or a model.
#pragma once

#include "PlacemarkRef.h"
#include "TypedEvents.h"

namespace plom {

class IPlacemarkSelector {
 public:
  virtual ~IPlacemarkSelector() = default;
  PlacemarkSelectedEvent OnPlacemarkSelected;
  Event<> OnPlacemarkDeselected;

  virtual PlacemarkRefPtr GetCurrentPlacemark() const = 0;          // or none
  virtual Ref<PlacemarkController> GetCurrentBimModel() const = 0;  // or none
  // A former selection is undone first.
  virtual void SelectPlacemark(const PlacemarkRefPtr& placemark) = 0;
  virtual void SelectBimModel(PlacemarkController& placemarkController) = 0;
  virtual void DeselectPlacemark() = 0;
};

// Selects the placemark that it belongs to, or the model.
void SelectPlacemarkOrModel(PlacemarkController& thing);

}  // namespace plom
