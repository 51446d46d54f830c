// A component through which an object of the scene leads to its placemark.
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
