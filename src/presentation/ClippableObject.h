// Sits on each object that is drawn on the 2D map. Clips it at the edges of the map's window, with the shader
// "MapClipping". The map sets the clip planes.
#pragma once

#include "Component.h"

namespace plom {

class ClippableObject : public Component {
 public:
  void OnFirstFrame() override;
};

}  // namespace plom
