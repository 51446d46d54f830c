// Text that stands in the scene and turns to the eye, with a dark rim. Far away it grows. What floats can be read
// from above, too.
#pragma once

#include "Text3d.h"

namespace plom {

class UprightText : public TextRenderer {
 public:
  // What it belongs to stands so many metres below it, and grows with it; 0: it floats.
  explicit UprightText(float metresAboveFoot = 0);
  // Whichever way it is turned.
  Bounds WorldBounds() const override;

 private:
  bool _isFloating;
};

}  // namespace plom
