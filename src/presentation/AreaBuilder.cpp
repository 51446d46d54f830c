#include "AreaBuilder.h"

#include "CachedRay.h"
#include "PlacemarkLoader.h"
#include "SymbolsCache.h"

namespace plom {

Ref<SceneObject> AreaBuilder::CreateArea(const std::string& areaName, const std::string& colorHex,
                                         ObjectType objectType, float extrusion, std::vector<Vector3> vertices) {
  constexpr float HALF_ALPHA = 0.5f;
  constexpr float MAX_FLAT_HEIGHT = 0.1f;  // metres
  const auto area = SceneObject::Create(areaName);
  auto& renderer = area->Add<AreaRenderer>();
  renderer.Init(extrusion, true);
  renderer.SetVertices(std::move(vertices));
  const MaterialPtr material = NewPlacemarkMaterial(colorHex);
  const Colour colour = material->MainColour();
  if (std::abs(extrusion) <= MAX_FLAT_HEIGHT) {
    // Flat areas write no depth. Otherwise, they would hide marks on the ground, and the pipes and labels below them.
    material->SetFloat("_DepthWrite", 0);
    area->SetLayer(LayerByName(TRANSPARENT_LAYER));
    material->SetMainColour(colour.WithAlpha(std::min(colour.A, HALF_ALPHA)));
  }
  if (objectType == ObjectType::Unknown) material->SetMainColour(colour.WithAlpha(HALF_ALPHA));
  area->Get<MeshRenderer>()->SetSharedMaterial(material);
  return area;
}

Ref<SceneObject> AreaBuilder::CreateDashedProjection(std::vector<Vector3> vertices, const std::string& name,
                                                     const std::string& colorHex, std::optional<bool> direction,
                                                     float dashWidth, float dashLength) {
  const auto projection = SceneObject::Create(name);
  auto& renderer = projection->Add<ProjectionRenderer>();
  renderer.SetColour(HexToColor(colorHex));
  renderer.DashLength = dashLength;
  renderer.DashWidth = dashWidth;
  renderer.ShowDirection = direction.has_value();
  renderer.Direction = direction.value_or(false);
  renderer.SetVertices(std::move(vertices));
  return projection;
}

}  // namespace plom
