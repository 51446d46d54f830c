#include "DefaultPitViewController.h"

#include "MeasurementUnits.h"
#include "Scene.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

constexpr const char* SHADER_CULLING_MODE_PROPERTY = "CullingMode";
constexpr float CULL_FRONT = 1;

// Lines along both edges and finer ones between them, or dots; white on nothing.
TexturePtr MakeGrid(bool isDotted) {
  constexpr int SIZE = 256, PARTS = 4, LINE = 3;  // pixels, and stretches between fine lines
  Image image(SIZE, SIZE, WHITE.WithAlpha(0));
  for (int y = 0; y < SIZE; ++y)
    for (int x = 0; x < SIZE; ++x) {
      const auto distance = [](int place, int step) { return std::min(place % step, step - place % step); };
      const int fineX = distance(x, SIZE / PARTS), fineY = distance(y, SIZE / PARTS), edgeY = distance(y, SIZE);
      float cover = 0;
      if (isDotted)
        cover = fineX * fineX + fineY * fineY <= 25 ? 0.8f : 0;
      else if (edgeY <= LINE)
        cover = 0.95f;
      else if (fineX <= 1 || fineY <= 1)
        cover = 0.3f;
      if (cover > 0) image.Set(x, y, WHITE.WithAlpha(cover));
    }
  return std::make_shared<Texture>(std::move(image), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
}
const TexturePtr& Lines() {
  static const TexturePtr lines = MakeGrid(false);
  return lines;
}
const TexturePtr& Dots() {
  static const TexturePtr dots = MakeGrid(true);
  return dots;
}

}  // namespace

void SetPitShaderParameters(const PitViewConfiguration& pit) {
  SetGlobalVector("PitViewPosition", Vector4(pit.Position, 0));
  SetGlobalFloat("PitViewRadius", pit.Diameter * 0.5f);
  SetGlobalFloat("PitViewHeight", pit.Height);
}

void DefaultPitViewController::SetCylinderHeightOffset(float share) { SetGlobalFloat("CylinderHeightOffset", share); }

void DefaultPitViewController::OnCreated() {
  _pit = &SingletonOf<ScenePit>();
  InitPitView();
  FollowConfiguration();
}

void DefaultPitViewController::OnEveryFrame() {
  FollowConfiguration();
  UpdatePitView();
}

void DefaultPitViewController::FollowConfiguration() {
  const PitViewConfiguration& pit = Configuration();
  Object().SetPosition(pit.Position);
  Object().SetLocalScale({pit.Diameter, pit.Height, pit.Diameter});
  const Vector3 away = pit.Position - MainCamera().Position();
  Object().SetRotation(FromEuler({0, glm::degrees(std::atan2(away.x, away.z)), 0}));
  SetPitShaderParameters(pit);
}

void DefaultPitViewController::SetDepthGrid(MeshRenderer& wall, const TexturePtr& grid) const {
  const bool isImperial = CurrentMeasurementSystem == MeasurementSystem::Imperial;
  const auto unitsAMetre = static_cast<float>(isImperial ? MeterToFeetConverter(1) : 1);
  const PitViewConfiguration& pit = Configuration();
  Material& material = wall.OwnMaterial();
  material.SetMainTexture(grid);
  material.SetTextureScale("_MainTex", Vector2(pit.Diameter, pit.Height) * unitsAMetre);
  material.SetTextureOffset("_MainTex", {material.TextureOffset("_MainTex").x, -pit.Height * unitsAMetre});
}

void CylinderPitViewController::InitPitView() {
  BackwardCylinder->OwnMaterial().SetFloat(SHADER_CULLING_MODE_PROPERTY, CULL_FRONT);
  SetCylinderHeightOffset(HEIGHT_OFFSET);
}
void CylinderPitViewController::UpdatePitView() {
  SetDepthGrid(*BackwardCylinder, Lines());
  SetDepthGrid(*ForwardCylinder, Dots());
}

void TransparentPitViewController::InitPitView() {
  BackwardCylinder->OwnMaterial().SetFloat(SHADER_CULLING_MODE_PROPERTY, CULL_FRONT);
  SetCylinderHeightOffset(HEIGHT_OFFSET);
}
void TransparentPitViewController::UpdatePitView() { SetDepthGrid(*BackwardCylinder, Lines()); }

}  // namespace plom
