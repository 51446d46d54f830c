/*
 * Shares one material among all texts with the same two riser distances, and widens the text's
 * bounds to a cube around its origin.
 */
#include "BillboardText.h"

#include <map>

namespace plom {

BillboardText::BillboardText(float riserMetres, float metresAboveRiser)
    : _metresAboveRiserFoot(riserMetres + metresAboveRiser) {
  static std::map<std::pair<float, float>, MaterialPtr> materials;
  MaterialPtr& material = materials[{riserMetres, metresAboveRiser}];
  if (!material) {
    material = std::make_shared<Material>("LabelText");
    material->SetFloat("_Riser", riserMetres);
    material->SetFloat("_Line", metresAboveRiser);
  }
  SetSharedMaterial(material);
}

Bounds BillboardText::TransformedBounds(const Matrix4& transform) const {
  constexpr float MAX_GROWTH_FACTOR = 3;
  const Bounds textBounds = TextRenderer::TransformedBounds(transform);
  const Vector3 textOrigin(transform[3]);
  const Vector3 farthestCorner =
      glm::max(glm::abs(textBounds.Minimum - textOrigin), glm::abs(textBounds.Maximum - textOrigin));
  // A corner 2 m from the origin and a text 1.5 m above the foot of the riser give (2 + 1.5) * 3 =
  // 10.5 m.
  const float radius = (glm::length(farthestCorner) + _metresAboveRiserFoot) * MAX_GROWTH_FACTOR;
  return {textOrigin - radius, textOrigin + radius};
}

}  // namespace plom
