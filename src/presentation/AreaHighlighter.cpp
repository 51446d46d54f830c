/*
 * Adds a closed line to the object and, unless it is for a map, sets each point on the terrain, at
 * once and again after each change of the surface mode.
 */
#include "AreaHighlighter.h"

#include "ISceneReferenceFrame.h"
#include "Renderer.h"
#include "Scene.h"

namespace plom {

void AreaHighlighter::Init(std::vector<Vector3> ring, Colour colour, bool isMap) {
  constexpr float LINE_WIDTH = 0.03f;  // metres
  static const auto material = std::make_shared<Material>("VertexColour");
  _ring = std::move(ring);
  auto& lineRenderer = Object().Add<LineRenderer>();
  lineRenderer.UseWorldSpace = false;
  lineRenderer.IsClosed = true;
  lineRenderer.StartWidth = lineRenderer.EndWidth = LINE_WIDTH;
  lineRenderer.StartColour = lineRenderer.EndColour = colour;
  lineRenderer.SetSharedMaterial(material);
  lineRenderer.Points = _ring;
  if (isMap) return;
  MoveLineToGround();
  SingletonOf<ISceneReferenceFrame>().GetOnSurfaceModeChanged().AddListener(this, &AreaHighlighter::MoveLineToGround);
}

void AreaHighlighter::MoveLineToGround() {
  const auto& terrain = SingletonOf<ISceneReferenceFrame>().GetLandscape();
  auto& lineRenderer = *Object().Get<LineRenderer>();
  // _ring keeps the original local points, so a repeated call starts from them and not from
  // earlier results. Init copies it to Points first, so both have the same count.
  for (std::size_t i = 0; i < _ring.size(); ++i)
    lineRenderer.Points[i] = Object().ToLocal(terrain.GetSurfacePoint(Object().ToWorld(_ring[i])));
}

}  // namespace plom
