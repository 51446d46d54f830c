/*
 * Builds scene objects from vertices and a hex colour, and leaves their parent to the caller.
 * CreateArea makes the polygon first and then settles its material, whose depth, layer and alpha
 * depend on the height and the object type. CreateDashedProjection passes its values on to a
 * renderer that draws the mark.
 */
#include "AreaBuilder.h"

#include "CachedRay.h"
#include "PlacemarkLoader.h"
#include "SymbolsCache.h"

namespace plom {

Ref<SceneObject> AreaBuilder::CreateArea(const std::string& areaName, const std::string& colorHex,
                                         ObjectType objectType, float extrusionHeight, std::vector<Vector3> vertices) {
  constexpr float HALF_ALPHA = 0.5f;
  constexpr float MAX_FLAT_HEIGHT = 0.1f;  // metres
  const auto areaObject = SceneObject::Create(areaName);
  auto& renderer = areaObject->Add<AreaRenderer>();
  renderer.Init(extrusionHeight, true);
  renderer.SetVertices(std::move(vertices));
  const MaterialPtr material = NewPlacemarkMaterial(colorHex);
  const Colour colour = material->MainColour();
  if (std::abs(extrusionHeight) <= MAX_FLAT_HEIGHT) {
    // Flat areas write no depth. Otherwise, they would hide marks on the ground, and the pipes and labels below them.
    material->SetFloat("_DepthWrite", 0);
    areaObject->SetLayer(LayerByName(TRANSPARENT_LAYER));
    // Keeps a lower alpha that the colour already has: 0.3 stays 0.3, while 1 becomes 0.5.
    material->SetMainColour(colour.WithAlpha(std::min(colour.A, HALF_ALPHA)));
  }
  // Runs after the flat case and starts again from the original colour, so a flat area of unknown
  // type with alpha 0.3 ends at 0.5, not at 0.3.
  if (objectType == ObjectType::Unknown) material->SetMainColour(colour.WithAlpha(HALF_ALPHA));
  areaObject->Get<MeshRenderer>()->SetSharedMaterial(material);
  return areaObject;
}

Ref<SceneObject> AreaBuilder::CreateDashedProjection(std::vector<Vector3> vertices, const std::string& name,
                                                     const std::string& colorHex, std::optional<bool> direction,
                                                     float dashWidth, float dashLength) {
  const auto groundMark = SceneObject::Create(name);
  auto& renderer = groundMark->Add<ProjectionRenderer>();
  renderer.SetColour(HexToColor(colorHex));
  renderer.DashLength = dashLength;
  renderer.DashWidth = dashWidth;
  renderer.ShowDirection = direction.has_value();
  renderer.Direction = direction.value_or(false);
  renderer.SetVertices(std::move(vertices));
  return groundMark;
}

}  // namespace plom
