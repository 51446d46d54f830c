// Text in the scene that always faces the camera, even if the camera is above the text. It has a dark outline. More
// than 7 m away it grows, up to three times its size.
#pragma once

#include "Text3d.h"

namespace plom {

class BillboardText : public TextRenderer {
 public:
  // The riser is a vertical line below the text, which grows with the text. riserMetres is its length, or 0 without a
  // riser. metresAboveRiser is the distance from the top of the riser up to the text.
  explicit BillboardText(float riserMetres = 0, float metresAboveRiser = 0);
  // The bounds contain the text in every rotation and at its maximum size.
  Bounds TransformedBounds(const Matrix4& transform) const override;

 private:
  float _metresAboveRiserFoot;
};

}  // namespace plom
