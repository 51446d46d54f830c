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

Bounds BillboardText::BoundsAt(const Matrix4& transform) const {
  constexpr float MAX_GROWTH = 3;
  const Bounds flat = TextRenderer::BoundsAt(transform);
  const Vector3 foot(transform[3]);
  const Vector3 farthestCorner = glm::max(glm::abs(flat.Minimum - foot), glm::abs(flat.Maximum - foot));
  const float radius = (glm::length(farthestCorner) + _metresAboveRiserFoot) * MAX_GROWTH;
  return {foot - radius, foot + radius};
}

}  // namespace plom
