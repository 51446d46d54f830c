/*
 * Replaces the materials of the object's renderer with a clipped copy on the first frame.
 */
#include "ClippableObject.h"

#include "Renderer.h"

namespace plom {

void ClippableObject::OnFirstFrame() {
  auto* renderer = Object().Get<Renderer>();
  if (!renderer) throw std::logic_error("There is nothing to clip on " + Object().Path());
  const MaterialPtr& originalMaterial = renderer->SharedMaterial();
  // Works on a copy, so that other users of the shared material keep their shader.
  const auto clippedMaterial =
      originalMaterial ? std::make_shared<Material>(*originalMaterial) : std::make_shared<Material>();
  clippedMaterial->SetShader("MapClipping");
  clippedMaterial->SetRenderQueue(QUEUE_TRANSPARENT);
  // Every slot gets the same material, and a renderer without materials still gets one.
  renderer->SetSharedMaterials(
      std::vector(std::max<std::size_t>(renderer->SharedMaterials().size(), 1), clippedMaterial));
}

}  // namespace plom
