// Interface of components that know the placemark to which their object belongs.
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
