// Draws a line on the 2D map. The right half of its width has the line's colour, the left half the brightest colour
// with the same hue.
#pragma once

#include "VertexRenderer.h"

namespace plom {

class MapProjectionRenderer : public AbstractLineRenderer {
 public:
  float Width = 0.025f;            // metres
  float DirectionInterval = 0.1f;  // metres between two arrows
  Vector3 DirectionScale{1};
  bool ShowDirection = false;  // draws arrows
  bool Direction = false;      // true: the arrows point along the line
  Colour MainColor = WHITE;

  void OnCreated() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  MeshMaker CreateMeshMaker() override;
  void OnMeshBuilt() override;
};

}  // namespace plom
