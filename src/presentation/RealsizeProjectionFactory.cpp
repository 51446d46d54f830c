#include "RealsizeProjectionFactory.h"

namespace plom {

ProjectionRenderer& RealsizeProjectionFactory::CreateRealsizeProjection(const ProjectionRenderer& mark,
                                                                        const std::string& name, float halfWidth,
                                                                        float metresBelowMark, Colour colour) {
  constexpr int RENDER_QUEUE = 3001;  // drawn below all marks
  SceneObject* stripObject = mark.Object().FindChild(name);
  if (!stripObject) {
    stripObject = SceneObject::Create(name, &mark.Object()).Get();
    auto& strip = stripObject->Add<ProjectionRenderer>();
    strip.AddCollider = false;
    strip.SetTexture(nullptr);
    strip.MarkMaterial().SetRenderQueue(RENDER_QUEUE);
  }
  stripObject->SetActive(true);
  stripObject->SetLocalPosition(-UP * metresBelowMark);
  auto& strip = *stripObject->Get<ProjectionRenderer>();
  strip.DashWidth = halfWidth;
  strip.SetColour(colour);
  if (strip.Vertices() != mark.Vertices()) {
    strip.SetVertices(mark.Vertices());
    strip.Rebuild();
  }
  return strip;
}

}  // namespace plom
