/*
 * Changes the colours, textures and shaders of a placemark that is already built. The scene mode
 * and the projection type affect the mark on the ground, while surface shading and render mode
 * both set the shader of the object's meshes. The last of these two to run therefore decides how
 * an area looks, and ApplyRenderMode() calls ApplySurfaceShading() to put the shading back.
 */
#include "PlacemarkDisplay.h"

#include "BimModelsMaterialsManager.h"
#include "LabelControllers.h"
#include "PlacemarkColours.h"
#include "ProjectionRenderer.h"
#include "SceneModeDecorators.h"
#include "SymbolsCache.h"

namespace plom {
namespace {

void SetShader(const PlacemarkRef& placemark, const std::string& shader) {
  for (MeshRenderer* renderer : placemark.Placemark().GetAllInChildren<MeshRenderer>(true))
    for (const MaterialPtr& material : renderer->OwnMaterials()) material->SetShader(shader);
}

}  // namespace

void ApplySceneMode(const PlacemarkRef& placemark, SceneMode mode) {
  const PlacemarkBaseDataViewModel& record = *placemark.PlacemarkViewModel;
  if (const auto* decorator = SceneModeDecoratorOf(record)) decorator->DecorateObject(placemark, mode);

  // In these two modes the mark stands for the object and takes the record's main colour. In the
  // others it has the default projection colour.
  const bool markReplacesObject = mode == SceneMode::Projections || mode == SceneMode::ProjectionsOnly;
  const std::string& colourText =
      markReplacesObject ? record.MainColor : placemark.PlacemarkInformationHelper->DefaultProjectionColor;
  const Colour colour = HexToColor(ColourOrFallback(record, colourText));
  // A mark with a ProjectionRenderer gets its colour there, any other through its material. A mark
  // with neither keeps its look.
  if (auto* lineMark = placemark.PlacemarkProjection->Get<ProjectionRenderer>())
    lineMark->SetColour(colour);
  else if (auto* pointMark = placemark.PlacemarkProjection->Get<Renderer>())
    pointMark->OwnMaterial().SetMainColour(colour);
  for (auto* label : placemark.PlacemarkContainer->GetAllInChildren<AbstractLabelController>(true))
    label->UpdateMovableStrategy(mode);
}

void ApplyProjectionType(const PlacemarkRef& placemark, ProjectionType type) {
  if (auto* lineMark = placemark.PlacemarkProjection->Get<ProjectionRenderer>())
    lineMark->SetTexture(
        type == ProjectionType::Solid ? nullptr : placemark.PlacemarkInformationHelper->DefaultTextureForProjection);
}

void ApplySurfaceShading(const PlacemarkRef& placemark, SurfaceShadingType shading) {
  if (placemark.PlacemarkViewModel->ObjectType != ObjectType::Area) return;
  switch (shading) {
    case SurfaceShadingType::Plain: return SetShader(placemark, ShaderOf(RenderMode::TransparentMode));
    case SurfaceShadingType::Wireframe: return SetShader(placemark, "Wireframe");
    case SurfaceShadingType::EdgeOutlines: return;  // this type changes only building models
    // The shader alone is not enough here: the material of each mesh also needs the grid as its
    // pattern texture.
    case SurfaceShadingType::Grid:
      SetShader(placemark, "Pattern");
      for (MeshRenderer* renderer : placemark.Placemark().GetAllInChildren<MeshRenderer>(true))
        renderer->OwnMaterial().SetTexture("_PatternTexture", GridTexture());
  }
}

void ApplyRenderMode(const PlacemarkRef& placemark, RenderMode mode, SurfaceShadingType shading) {
  SetShader(placemark, ShaderOf(mode));
  // SetShader() has just replaced the shader of the shading, so it is set again. In other modes
  // the render mode's shader stays.
  if (mode == RenderMode::TransparentMode) ApplySurfaceShading(placemark, shading);
}

}  // namespace plom
