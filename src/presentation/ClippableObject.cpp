#include "ClippableObject.h"

#include "Renderer.h"

namespace plom {

void ClippableObject::OnFirstFrame() {
  auto* renderer = Object().Get<Renderer>();
  if (!renderer) throw std::logic_error("There is nothing to clip on " + Object().Path());
  const MaterialPtr& shared = renderer->SharedMaterial();
  const auto clipped = shared ? std::make_shared<Material>(*shared) : std::make_shared<Material>();
  clipped->SetShader("MapClipping");
  clipped->SetRenderQueue(QUEUE_TRANSPARENT);
  renderer->SetSharedMaterials(std::vector(std::max<std::size_t>(renderer->SharedMaterials().size(), 1), clipped));
}

}  // namespace plom
