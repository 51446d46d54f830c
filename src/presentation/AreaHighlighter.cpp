#include "AreaHighlighter.h"

#include "ISceneReferenceFrame.h"
#include "Renderer.h"
#include "Scene.h"

namespace plom {

void AreaHighlighter::Init(std::vector<Vector3> ring, Colour colour, bool isMap) {
  constexpr float LINE_WIDTH = 0.03f;  // metres
  static const auto material = std::make_shared<Material>("VertexColour");
  _ring = std::move(ring);
  auto& line = Object().Add<LineRenderer>();
  line.UseWorldSpace = false;
  line.Loop = true;
  line.StartWidth = line.EndWidth = LINE_WIDTH;
  line.StartColour = line.EndColour = colour;
  line.SetSharedMaterial(material);
  line.Points = _ring;
  if (isMap) return;
  MoveLineToGround();
  SingletonOf<ISceneReferenceFrame>().GetOnSurfaceModeChanged().AddListener(this, &AreaHighlighter::MoveLineToGround);
}

void AreaHighlighter::MoveLineToGround() {
  const auto& terrain = SingletonOf<ISceneReferenceFrame>().GetLandscape();
  auto& line = *Object().Get<LineRenderer>();
  for (std::size_t i = 0; i < _ring.size(); ++i)
    line.Points[i] = Object().ToLocal(terrain.GetSurfacePoint(Object().ToWorld(_ring[i])));
}

}  // namespace plom
