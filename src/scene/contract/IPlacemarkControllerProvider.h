// Implemented by components of scene objects that belong to a placemark.
#pragma once

#include "Ref.h"

namespace plom {

class PlacemarkController;

class IPlacemarkControllerProvider {
 public:
  virtual ~IPlacemarkControllerProvider() = default;
  Ref<plom::PlacemarkController> PlacemarkController;
};

}  // namespace plom
