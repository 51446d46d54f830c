#include "RealsizeProjectionFactory.h"

namespace plom {

ProjectionRenderer& RealsizeProjectionFactory::CreateRealsizeProjection(const ProjectionRenderer& mark,
                                                                        const std::string& name, float halfWidth,
                                                                        float metresBelow, Colour colour) {
  constexpr int RENDER_QUEUE = 3001;  // drawn below all marks
  SceneObject* object = mark.Object().FindChild(name);
  if (!object) {
    object = SceneObject::Create(name, &mark.Object()).Get();
    auto& strip = object->Add<ProjectionRenderer>();
    strip.AddCollider = false;
    strip.SetTexture(nullptr);
    strip.MarkMaterial().SetRenderQueue(RENDER_QUEUE);
  }
  object->SetActive(true);
  object->SetLocalPosition(-UP * metresBelow);
  auto& strip = *object->Get<ProjectionRenderer>();
  strip.DashWidth = halfWidth;
  strip.SetColour(colour);
  if (strip.Vertices() != mark.Vertices()) {
    strip.SetVertices(mark.Vertices());
    strip.Rebuild();
  }
  return strip;
}

}  // namespace plom
