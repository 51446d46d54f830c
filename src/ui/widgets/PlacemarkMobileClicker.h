// Selects a placemark or model when the user taps its object. Placemarks, their projections on the ground, and the
// elements of models have this component.
#pragma once

#include "Component.h"
#include "IPlacemarkControllerProvider.h"

namespace plom {

class PlacemarkMobileClicker : public Component, public IPlacemarkControllerProvider {
 public:
  Event<> OnPlacemarkClickRequested;
  void OnInputClicked() const;
};

// Adds a tap gesture to the root. A tap on one of the root's descendants selects the placemark or model to which the
// descendant belongs.
void SelectPlacemarksOnTap(SceneObject& root);

}  // namespace plom
