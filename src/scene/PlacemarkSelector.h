// Stores which placemark or building model is selected, and raises events when the selection changes. A selected
// placemark is highlighted.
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
  // Selects and highlights the placemark, but raises no events. Call this if the selected placemark was built again.
  void SelectWithoutEvents(const PlacemarkRefPtr& placemark);

 private:
  PlacemarkRefPtr _selectedPlacemark;
  Ref<PlacemarkController> _selectedBimModel;
};

}  // namespace plom
