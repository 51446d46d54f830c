// Sits on the direction arrows of the 2D map. Gives its object a copy of the material with the shader "MapClipping".
// Nothing sets the clip planes of this shader, so it clips nothing.
#pragma once

#include "Component.h"

namespace plom {

class ClippableObject : public Component {
 public:
  void OnFirstFrame() override;
};

}  // namespace plom
