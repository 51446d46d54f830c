// Switches the mark of a manhole on the ground between that of any point and the outline of its cover.
#pragma once

#include "Renderer.h"

namespace plom {

class ManholeProjectionDecorator : public Component {
 public:
  // On an object that is drawn as it should look at first. A missing mesh is an std::invalid_argument.
  void Init(MeshPtr specializedMesh, const Vector3& specializedScale, TexturePtr specializedTexture);
  void SetActiveOriginPointProjection() { Show(_origin); }
  void SetActiveManholeSpecializedProjection() { Show(_specialized); }
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  struct Look {
    MeshPtr Shape;
    Vector3 Scale{1};
    TexturePtr Picture;
  };
  void Show(const Look& look);

  Look _origin, _specialized;
};

}  // namespace plom
