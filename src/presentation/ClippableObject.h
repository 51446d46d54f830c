// On what is drawn on the 2D map: keeps it inside the map's window, as the shader "MapClipping" does. The map sets the
// planes.
#pragma once

#include "Component.h"

namespace plom {

class ClippableObject : public Component {
 public:
  void OnFirstFrame() override;
};

}  // namespace plom
