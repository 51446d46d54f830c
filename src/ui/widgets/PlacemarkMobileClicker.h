// Selects a placemark or model when the user taps it. Placemarks, their projections on the ground and the elements of
// models have this component.
#pragma once

#include "Component.h"
#include "IPlacemarkControllerProvider.h"

namespace plom {

class PlacemarkMobileClicker : public Component, public IPlacemarkControllerProvider {
 public:
  Event<> OnPlacemarkClickRequested;
  void OnInputClicked() const;
};

// From now on, a tap on an object below the root selects the placemark or model that the object belongs to.
void SelectTappedPlacemarks(SceneObject& root);

}  // namespace plom
