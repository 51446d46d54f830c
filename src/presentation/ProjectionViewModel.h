// Sits on each mark on the ground, and identifies its placemark.
#pragma once

#include "Component.h"
#include "Guid.h"

namespace plom {

class ProjectionViewModel : public Component {
 public:
  Guid PlacemarkDataSourceId;
  std::string PlacemarkId;

  // Throws std::invalid_argument if the placemark id is empty.
  void Construct(const Guid& placemarkDataSourceId, const std::string& placemarkId) {
    PlacemarkDataSourceId = placemarkDataSourceId;
    if (placemarkId.empty()) throw std::invalid_argument("Value cannot be null: placemarkId");
    PlacemarkId = placemarkId;
  }
  void CopyTo(Component& copy, const CopyMap& map) const override {
    Component::CopyTo(copy, map);
    auto& viewModelCopy = static_cast<ProjectionViewModel&>(copy);
    viewModelCopy.PlacemarkDataSourceId = PlacemarkDataSourceId;
    viewModelCopy.PlacemarkId = PlacemarkId;
  }
};

}  // namespace plom
