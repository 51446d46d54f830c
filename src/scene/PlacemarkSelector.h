// Holds the selection, highlights it, and announces it.
#pragma once

#include "Component.h"
#include "IPlacemarkSelector.h"

namespace plom {

class PlacemarkSelector : public Component, public IPlacemarkSelector {
 public:
  PlacemarkRefPtr GetCurrentPlacemark() const override { return _selectedPlacemark; }
  Ref<PlacemarkController> GetCurrentBimModel() const override { return _selectedBimModel; }
  void SelectPlacemark(const PlacemarkRefPtr& placemark) override;
  void SelectBimModel(PlacemarkController& placemarkController) override;
  void DeselectPlacemark() override;
  // The selected one was built anew: it stays selected, and nobody is told.
  void SelectSilently(const PlacemarkRefPtr& rebuilt);

 private:
  PlacemarkRefPtr _selectedPlacemark;
  Ref<PlacemarkController> _selectedBimModel;
};

}  // namespace plom
