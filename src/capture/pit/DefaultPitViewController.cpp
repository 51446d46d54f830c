#include "DefaultPitViewController.h"

#include "MeasurementUnits.h"
#include "Scene.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

constexpr const char* SHADER_CULLING_MODE_PROPERTY = "CullingMode";
constexpr float CULL_FRONT = 1;

// Returns a transparent texture with white dots or white lines. The lines are thick at the upper and lower edge, and
// thin between the cells.
TexturePtr CreateGrid(bool isDotted) {
  constexpr int SIZE = 256, CELLS = 4, LINE_WIDTH = 3;  // pixels; cells per side; pixels
  Image image(SIZE, SIZE, WHITE.WithAlpha(0));
  for (int y = 0; y < SIZE; ++y)
    for (int x = 0; x < SIZE; ++x) {
      const auto distance = [](int position, int step) { return std::min(position % step, step - position % step); };
      const int fineX = distance(x, SIZE / CELLS), fineY = distance(y, SIZE / CELLS), edgeY = distance(y, SIZE);
      float alpha = 0;
      if (isDotted)
        alpha = fineX * fineX + fineY * fineY <= 25 ? 0.8f : 0;
      else if (edgeY <= LINE_WIDTH)
        alpha = 0.95f;
      else if (fineX <= 1 || fineY <= 1)
        alpha = 0.3f;
      if (alpha > 0) image.Set(x, y, WHITE.WithAlpha(alpha));
    }
  return std::make_shared<Texture>(std::move(image), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
}
const TexturePtr& LineTexture() {
  static const TexturePtr texture = CreateGrid(false);
  return texture;
}
const TexturePtr& DotTexture() {
  static const TexturePtr texture = CreateGrid(true);
  return texture;
}

}  // namespace

void SetPitShaderParameters(const PitViewConfiguration& pit) {
  SetGlobalVector("PitViewPosition", Vector4(pit.Position, 0));
  SetGlobalFloat("PitViewRadius", pit.Diameter * 0.5f);
  SetGlobalFloat("PitViewHeight", pit.Height);
}

void DefaultPitViewController::SetCylinderHeightOffset(float fraction) {
  SetGlobalFloat("CylinderHeightOffset", fraction);
}

void DefaultPitViewController::OnCreated() {
  _pit = &SingletonOf<ScenePit>();
  InitPitView();
  ApplyConfiguration();
}

void DefaultPitViewController::OnEveryFrame() {
  ApplyConfiguration();
  UpdatePitView();
}

void DefaultPitViewController::ApplyConfiguration() {
  const PitViewConfiguration& pit = Configuration();
  Object().SetPosition(pit.Position);
  Object().SetLocalScale({pit.Diameter, pit.Height, pit.Diameter});
  const Vector3 offset = pit.Position - MainCamera().Position();
  Object().SetRotation(FromEuler({0, glm::degrees(std::atan2(offset.x, offset.z)), 0}));
  SetPitShaderParameters(pit);
}

void DefaultPitViewController::SetDepthGrid(MeshRenderer& wall, const TexturePtr& grid) const {
  const bool isImperial = CurrentMeasurementSystem == MeasurementSystem::Imperial;
  const auto unitsPerMetre = static_cast<float>(isImperial ? MeterToFeetConverter(1) : 1);
  const PitViewConfiguration& pit = Configuration();
  Material& material = wall.OwnMaterial();
  material.SetMainTexture(grid);
  material.SetTextureScale("_MainTex", Vector2(pit.Diameter, pit.Height) * unitsPerMetre);
  material.SetTextureOffset("_MainTex", {material.TextureOffset("_MainTex").x, -pit.Height * unitsPerMetre});
}

void CylinderPitViewController::InitPitView() {
  BackwardCylinder->OwnMaterial().SetFloat(SHADER_CULLING_MODE_PROPERTY, CULL_FRONT);
  SetCylinderHeightOffset(HEIGHT_OFFSET);
}
void CylinderPitViewController::UpdatePitView() {
  SetDepthGrid(*BackwardCylinder, LineTexture());
  SetDepthGrid(*ForwardCylinder, DotTexture());
}

void TransparentPitViewController::InitPitView() {
  BackwardCylinder->OwnMaterial().SetFloat(SHADER_CULLING_MODE_PROPERTY, CULL_FRONT);
  SetCylinderHeightOffset(HEIGHT_OFFSET);
}
void TransparentPitViewController::UpdatePitView() { SetDepthGrid(*BackwardCylinder, LineTexture()); }

}  // namespace plom
