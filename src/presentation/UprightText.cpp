#include "UprightText.h"

#include <map>

namespace plom {

UprightText::UprightText(float metresAboveFoot) : _isFloating(metresAboveFoot == 0) {
  static std::map<float, MaterialPtr> looks;
  MaterialPtr& look = looks[metresAboveFoot];
  if (!look) {
    look = std::make_shared<Material>("LabelText");
    look->SetFloat("_Foot", metresAboveFoot);
  }
  SetSharedMaterial(look);
}

Bounds UprightText::WorldBounds() const {
  constexpr float GROWTH = 3;  // at most
  const Bounds flat = TextRenderer::WorldBounds();
  const Vector3 place = Object().Position();
  const Vector3 reach = glm::max(glm::abs(flat.Minimum - place), glm::abs(flat.Maximum - place));
  if (_isFloating) return {place - glm::length(reach) * GROWTH, place + glm::length(reach) * GROWTH};
  const float round = std::hypot(reach.x, reach.z) * GROWTH;
  return {{place.x - round, flat.Minimum.y, place.z - round},
          {place.x + round, place.y + reach.y * GROWTH, place.z + round}};
}

}  // namespace plom
