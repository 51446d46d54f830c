// The mark of a line, pipe or area on the ground: a flat band in the pattern of its texture.
#pragma once

#include "VertexRenderer.h"

namespace plom {

class ProjectionRenderer : public AbstractLineRenderer {
 public:
  float DashLength = 0.05f;    // metres, as the next; the gaps are as long
  float DashWidth = 0.025f;    // half the band's width
  bool ShowDirection = false;  // with arrows
  bool Direction = false;      // true: they point along the line
  Vector3 DirectionScale{1};
  int DirectionSteps = 10;       // dashes and gaps from one arrow to the next
  bool IsMapProjection = false;  // its arrows are cut like the rest of the map
  bool AddCollider = true;

  // Neighbours at the same place count once.
  void SetVertices(std::vector<Vector3> vertices) override;
  // How the band looks, now and after each later build. Its arrows share colour and shader.
  void SetColour(Colour colour);
  void SetTexture(TexturePtr texture);  // none makes a solid band
  void SetShader(const std::string& shader);
  Material& Look() const;

  ~ProjectionRenderer() override;
  void OnCreated() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  MeshMaker PrepareMesh() override;
  void OnBuilt() override;

 private:
  MaterialPtr _arrowLook;          // none without arrows
  Ref<class PitWatcher> _watcher;  // since it was first built; none elsewhere than in the scene
  bool _isCut = false;             // as the scene's pit lies under it
};

// Opaque for the first half of each repeat.
TexturePtr DashTexture();

}  // namespace plom
