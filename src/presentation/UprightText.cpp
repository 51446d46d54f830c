/*
 * Shares one material among texts with equal measurements, and calculates bounds that hold in
 * whichever direction the text is turned.
 */
#include "UprightText.h"

#include <map>

namespace plom {

UprightText::UprightText(float riserMetres, float metresAboveRiser) : _metresAboveFoot(riserMetres + metresAboveRiser) {
  static std::map<std::pair<float, float>, MaterialPtr> looks;
  MaterialPtr& look = looks[{riserMetres, metresAboveRiser}];
  if (!look) {
    look = std::make_shared<Material>("LabelText");
    look->SetFloat("_Riser", riserMetres);
    look->SetFloat("_Line", metresAboveRiser);
  }
  SetSharedMaterial(look);
}

Bounds UprightText::WorldBounds() const {
  constexpr float GROWTH = 3;  // at most
  const Bounds flat = TextRenderer::WorldBounds();
  const Vector3 place = Object().Position();
  const Vector3 corner = glm::max(glm::abs(flat.Minimum - place), glm::abs(flat.Maximum - place));
  // The distance to the farthest corner serves as a radius, which no rotation changes. A corner at
  // (3, 0, 4) and 1 m above the foot give (5 + 1) * 3 = 18.
  const float reach = (glm::length(corner) + _metresAboveFoot) * GROWTH;
  return {place - reach, place + reach};
}

}  // namespace plom
