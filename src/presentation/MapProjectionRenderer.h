// A line's band on the 2D map: its right half in the line's colour, its left half in the brightest one of the same hue.
#pragma once

#include "VertexRenderer.h"

namespace plom {

class MapProjectionRenderer : public AbstractLineRenderer {
 public:
  float Width = 0.025f;  // metres, as the next
  float DirectionInterval = 0.1f;
  Vector3 DirectionScale{1};
  bool ShowDirection = false;  // with arrows
  bool Direction = false;      // true: they point along the line
  Colour MainColor = WHITE;

  void OnCreated() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  MeshMaker PrepareMesh() override;
  void OnBuilt() override;
};

}  // namespace plom
