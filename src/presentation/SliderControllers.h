// Components that apply the values of the scene's two sliders. One slider makes placemarks and models transparent. The
// other slider hides all their parts that are nearer to the user than a vertical plane.
#pragma once

#include <memory>

#include "Component.h"
#include "StoredData.h"

namespace plom {

class PlacemarksTransparencyController : public Component {
 public:
  const std::shared_ptr<StoredFloatData> StorageData = std::make_shared<StoredFloatData>();  // opacity, from 0 to 1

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
