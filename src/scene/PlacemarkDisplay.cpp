#include "PlacemarkDisplay.h"

#include "PlacemarkObjectController.h"
#include "Renderer.h"

namespace plom {
namespace {

// One repeat: a line along two of its sides.
const TexturePtr& GridTexture() {
  static const TexturePtr grid = [] {
    constexpr int SIDE = 64, LINE = 2;  // pixels
    Image image(SIDE, SIDE);
    for (int y = 0; y < SIDE; ++y)
      for (int x = 0; x < SIDE; ++x)
        if (x < LINE || y < LINE) image.Set(x, y, WHITE);
    return std::make_shared<Texture>(std::move(image), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
  }();
  return grid;
}

void SetShader(const PlacemarkRef& placemark, const std::string& shader) {
  for (Renderer* renderer : placemark.Placemark().GetAllInChildren<Renderer>(true))
    for (const MaterialPtr& material : renderer->OwnMaterials()) material->SetShader(shader);
}

}  // namespace

void ApplySceneMode(const PlacemarkRef& placemark, SceneMode mode) {
  const bool isShown =
      mode != SceneMode::ProjectionsOnly && !(mode == SceneMode::Projections && placemark.IsUnderground());
  placemark.PlacemarkController->IsShowAfterUndohighlight = isShown;
  placemark.PlacemarkProjection->SetActive(mode != SceneMode::Infrastructure);

  SceneObject& container = *placemark.PlacemarkContainer;
  auto* onFocus = container.Get<PlacemarkObjectController>();
  if (isShown && onFocus) DestroyNow(Ref<Component>(onFocus));
  if (!isShown && !onFocus) container.Add<PlacemarkObjectController>();
  if (!placemark.IsHighlighted()) placemark.Placemark().SetActive(isShown);
}

void ApplySurfaceShading(const PlacemarkRef& placemark, SurfaceShadingType shading) {
  if (placemark.PlacemarkViewModel->ObjectType != ObjectType::Area) return;
  switch (shading) {
    case SurfaceShadingType::Plain: return SetShader(placemark, ShaderOf(RenderMode::TransparentMode));
    case SurfaceShadingType::Wireframe: return SetShader(placemark, "Wireframe");
    case SurfaceShadingType::EdgeOutlines: return;  // meant for models
    case SurfaceShadingType::Grid:
      SetShader(placemark, "Pattern");
      for (Renderer* renderer : placemark.Placemark().GetAllInChildren<Renderer>(true))
        renderer->OwnMaterial().SetTexture("_PatternTexture", GridTexture());
  }
}

void ApplyRenderMode(const PlacemarkRef& placemark, RenderMode mode, SurfaceShadingType shading) {
  if (mode == RenderMode::TransparentMode && placemark.PlacemarkViewModel->ObjectType == ObjectType::Area)
    ApplySurfaceShading(placemark, shading);
  else
    SetShader(placemark, ShaderOf(mode));
}

}  // namespace plom
