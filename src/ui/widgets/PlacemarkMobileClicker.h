// Turns a tap on an object of the scene into a wish to select its placemark.
#pragma once

#include "Component.h"
#include "IPlacemarkControllerProvider.h"

namespace plom {

using PlacemarkClickRequestedEvent = Event<>;

class PlacemarkMobileClicker : public Component, public IPlacemarkControllerProvider {
 public:
  PlacemarkClickRequestedEvent OnPlacemarkClickRequested;
  void OnInputClicked() { OnPlacemarkClickRequested.Invoke(); }
  void OnCreated() override;
};

}  // namespace plom
