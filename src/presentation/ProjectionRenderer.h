// Draws the mark of a line, pipe or area on the ground: a flat strip with a texture, such as dashes.
#pragma once

#include "VertexRenderer.h"

namespace plom {

class ProjectionRenderer : public AbstractLineRenderer {
 public:
  float DashLength = 0.05f;    // metres; the gaps have the same length
  float DashWidth = 0.025f;    // metres; half the width of the strip
  bool ShowDirection = false;  // draws arrows
  bool Direction = false;      // true: the arrows point along the line
  Vector3 DirectionScale{1};
  int DirectionSteps = 10;       // number of dashes between two arrows
  bool IsMapProjection = false;  // clips the arrows at the edges of the map's window
  bool AddCollider = true;

  // Removes consecutive duplicates.
  void SetVertices(std::vector<Vector3> vertices) override;
  // These settings are kept when the strip is built again. Colour and shader also apply to the arrows.
  void SetColour(Colour colour);
  void SetTexture(TexturePtr texture);  // null for a solid strip
  void SetShader(const std::string& shader);
  Material& MarkMaterial() const;

  ~ProjectionRenderer() override;
  void OnCreated() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  MeshMaker CreateMeshMaker() override;
  void OnMeshBuilt() override;

 private:
  MaterialPtr _arrowMaterial;         // null without arrows
  Ref<class PitWatcher> _pitWatcher;  // null before the first build, and if no parent has a PitWatcher
  bool _isCutAtPit = false;
};

// A dash and a gap: the first half is opaque, the second half transparent.
TexturePtr DashTexture();

}  // namespace plom
