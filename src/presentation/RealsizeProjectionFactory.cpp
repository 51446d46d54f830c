/*
 * Finds or creates the child strip and brings it in line with the mark. Collider, texture and
 * render queue are set once on creation, the other properties at each call.
 */
#include "RealsizeProjectionFactory.h"

namespace plom {

ProjectionRenderer& RealsizeProjectionFactory::CreateRealsizeProjection(const ProjectionRenderer& mark,
                                                                        const std::string& name, float halfWidth,
                                                                        float metresBelowMark, Colour colour) {
  constexpr int RENDER_QUEUE = 3001;  // drawn below all marks
  SceneObject* stripObject = mark.Object().FindChild(name);
  if (!stripObject) {
    stripObject = SceneObject::Create(name, &mark.Object()).Get();
    auto& stripRenderer = stripObject->Add<ProjectionRenderer>();
    // Has to be set before Rebuild, since OnMeshBuilt adds a collider by default.
    stripRenderer.AddCollider = false;
    stripRenderer.SetTexture(nullptr);
    stripRenderer.MarkMaterial().SetRenderQueue(RENDER_QUEUE);
  }
  stripObject->SetActive(true);
  stripObject->SetLocalPosition(-UP * metresBelowMark);
  auto& stripRenderer = *stripObject->Get<ProjectionRenderer>();
  stripRenderer.DashWidth = halfWidth;
  stripRenderer.SetColour(colour);
  // Saves building the mesh again for an unchanged line. The mark's vertices are already free of
  // consecutive duplicates, so SetVertices keeps them as they are and the comparison works at the
  // next call.
  if (stripRenderer.Vertices() != mark.Vertices()) {
    stripRenderer.SetVertices(mark.Vertices());
    stripRenderer.Rebuild();
  }
  return stripRenderer;
}

}  // namespace plom
