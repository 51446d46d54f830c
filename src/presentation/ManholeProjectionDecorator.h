// Switches a manhole's mark on the ground: it is either that of an ordinary point, or the outline of the manhole's
// cover.
#pragma once

#include "Renderer.h"

namespace plom {

class ManholeProjectionDecorator : public Component {
 public:
  // The object must already have the mark of an ordinary point. The parameters describe the outline of the cover.
  // Throws std::invalid_argument if the mark or the outline has no mesh.
  void Init(MeshPtr specializedMesh, const Vector3& specializedScale, TexturePtr specializedTexture);
  void SetActiveOriginPointProjection() { Show(_pointMark); }
  void SetActiveManholeSpecializedProjection() { Show(_coverOutline); }
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  struct MarkAppearance {
    MeshPtr Shape;
    Vector3 Scale{1};
    TexturePtr Texture;
  };
  void Show(const MarkAppearance& mark);

  MarkAppearance _pointMark, _coverOutline;
};

}  // namespace plom
