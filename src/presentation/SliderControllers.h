// Apply the values of the sliders over the scene. One makes placemarks and models transparent. The other one hides
// those parts that are nearer to the user than a vertical plane.
#pragma once

#include <memory>

#include "Component.h"
#include "StoredData.h"

namespace plom {

class PlacemarksTransparencyController : public Component {
 public:
  const std::shared_ptr<StoredFloatData> StorageData = std::make_shared<StoredFloatData>();  // 1: placemarks are opaque

  void OnCreated() override;
};

class CrossSectionController : public Component {
 public:
  // 0 hides nothing, 1 hides everything nearer than 40 m.
  const std::shared_ptr<StoredFloatData> StorageData = std::make_shared<StoredFloatData>();

  void OnEveryFrame() override;
  void OnDisabled() override;
};

}  // namespace plom
