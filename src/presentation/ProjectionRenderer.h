// The mark of a line, pipe or area on the ground: a flat band in the pattern of its texture.
#pragma once

#include "VertexRenderer.h"

namespace plom {

class ProjectionRenderer : public AbstractLineRenderer {
 public:
  MaterialPtr Material;  // copied for this band alone; none: a dashed one
  std::string Shader = "Projection";
  float DashLength = 0.05f;  // metres, as the next; the gaps are as long
  float DashWidth = 0.025f;  // half the band's width
  int RenderQueue = 3999;
  bool ShowDirection = false;  // with arrows
  bool Direction = false;      // true: they point along the line
  Vector3 DirectionScale{1};
  int DirectionSteps = 10;  // dashes and gaps from one arrow to the next
  Colour ProjectionColor = WHITE;
  bool AddCollider = true;

  // Neighbours at the same place count once.
  void SetVertices(std::vector<Vector3> vertices) override;
  // The band, its arrows and all later builds.
  void SetColour(Colour colour);
  // None makes a solid band; all later builds keep it.
  void SetTexture(TexturePtr texture);

  void OnCreated() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  MeshData MakeMesh() override;
  void OnBuilt() override;

 private:
  void AddArrow(const Vector3& place, const Vector3& way, const MaterialPtr& material);
  void PlaceArrows(const MaterialPtr& material);

  float _length = 0;  // metres
};

// Opaque for the first half of each repeat.
TexturePtr DashTexture();

}  // namespace plom
