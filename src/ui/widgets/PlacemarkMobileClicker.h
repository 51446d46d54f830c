// On each part of a placemark or model: what a tap there selects. One listener serves them all.
#pragma once

#include "Component.h"
#include "IPlacemarkControllerProvider.h"

namespace plom {

class PlacemarkMobileClicker : public Component, public IPlacemarkControllerProvider {
 public:
  Event<> OnPlacemarkClickRequested;
  void OnInputClicked() const;
};

// From now on taps on what stands below the root select it.
void ListenForTaps(SceneObject& root);

}  // namespace plom
