// Text in the scene that always faces the camera, even one above it. It has a dark outline. More than 7 m away it
// grows, up to three times its size.
#pragma once

#include "Text3d.h"

namespace plom {

class BillboardText : public TextRenderer {
 public:
  // riserMetres is the length of the riser, a vertical line below the text that grows with the text; 0 if there is
  // none. metresAboveRiser is the height of this component's object above the riser's top.
  explicit BillboardText(float riserMetres = 0, float metresAboveRiser = 0);
  // The bounds contain the text in every rotation and at its maximum size.
  Bounds BoundsAt(const Matrix4& transform) const override;

 private:
  float _metresAboveRiserFoot;
};

}  // namespace plom
