// A component through which an object of the scene leads to its placemark.
#pragma once

#include <memory>

namespace plom {

class PlacemarkController;

class IPlacemarkControllerProvider {
 public:
  virtual ~IPlacemarkControllerProvider() = default;
  std::shared_ptr<plom::PlacemarkController> PlacemarkController;
};

}  // namespace plom
