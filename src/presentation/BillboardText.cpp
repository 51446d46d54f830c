#include "BillboardText.h"

#include <map>

namespace plom {

BillboardText::BillboardText(float riserMetres, float metresAboveRiser)
    : _metresAboveFoot(riserMetres + metresAboveRiser) {
  static std::map<std::pair<float, float>, MaterialPtr> looks;
  MaterialPtr& look = looks[{riserMetres, metresAboveRiser}];
  if (!look) {
    look = std::make_shared<Material>("LabelText");
    look->SetFloat("_Riser", riserMetres);
    look->SetFloat("_Line", metresAboveRiser);
  }
  SetSharedMaterial(look);
}

Bounds BillboardText::BoundsAt(const Matrix4& place) const {
  constexpr float GROWTH = 3;  // at most
  const Bounds flat = TextRenderer::BoundsAt(place);
  const Vector3 foot(place[3]);
  const Vector3 corner = glm::max(glm::abs(flat.Minimum - foot), glm::abs(flat.Maximum - foot));
  const float reach = (glm::length(corner) + _metresAboveFoot) * GROWTH;
  return {foot - reach, foot + reach};
}

}  // namespace plom
