#include "RealsizeProjectionFactory.h"

namespace plom {

ProjectionRenderer& RealsizeProjectionFactory::CreateRealsizeProjection(const ProjectionRenderer& band,
                                                                        const std::string& name, float halfWidth,
                                                                        float metresBelow, Colour colour) {
  constexpr int RENDER_QUEUE = 3001;  // beneath all marks
  SceneObject* object = band.Object().FindChild(name);
  if (!object) {
    object = SceneObject::Create(name, &band.Object()).Get();
    auto& strip = object->Add<ProjectionRenderer>();
    strip.AddCollider = false;
    strip.SetTexture(nullptr);
    strip.Look().SetRenderQueue(RENDER_QUEUE);
  }
  object->SetActive(true);
  object->SetLocalPosition(-UP * metresBelow);
  auto& strip = *object->Get<ProjectionRenderer>();
  strip.DashWidth = halfWidth;
  strip.SetColour(colour);
  if (strip.Vertices() != band.Vertices()) {
    strip.SetVertices(band.Vertices());
    strip.Rebuild();
  }
  return strip;
}

}  // namespace plom
