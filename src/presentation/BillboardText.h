// Text that stands in the scene and turns to the eye, also to one above it, with a dark rim. Far away it grows.
#pragma once

#include "Text3d.h"

namespace plom {

class BillboardText : public TextRenderer {
 public:
  // Its object lies so many metres above the top of a riser, which grows with it; 0: there is no riser.
  explicit BillboardText(float riserMetres = 0, float metresAboveRiser = 0);
  // Whichever way it is turned.
  Bounds BoundsAt(const Matrix4& place) const override;

 private:
  float _metresAboveFoot;
};

}  // namespace plom
