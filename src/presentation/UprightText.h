// Text that stands in the scene and turns to the eye, with a dark rim. Far away it grows.
#pragma once

#include "Text3d.h"

namespace plom {

class UprightText : public TextRenderer {
 public:
  // What it belongs to stands so many metres below it, and grows with it.
  explicit UprightText(float metresAboveFoot = 0);
  // Whichever way it is turned.
  Bounds WorldBounds() const override;
};

}  // namespace plom
