// What the sliders over the scene do to placemarks and models: make them transparent, and cut them away up to a plane
// before the user.
#pragma once

#include <memory>

#include "Component.h"
#include "StoredData.h"

namespace plom {

class PlacemarksTransparencyController : public Component {
 public:
  const std::shared_ptr<StoredFloatData> StorageData = std::make_shared<StoredFloatData>();  // 1 shows everything

  void OnCreated() override;
};

class CrossSectionController : public Component {
 public:
  // At 0 nothing is cut away, at 1 all that is nearer than 40 m.
  const std::shared_ptr<StoredFloatData> StorageData = std::make_shared<StoredFloatData>();

  void OnEveryFrame() override;
  void OnDisabled() override;
};

}  // namespace plom
