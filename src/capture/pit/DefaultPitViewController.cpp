/*
 * Keeps the pit in line with the configuration in ScenePit. In each frame, the base class places,
 * scales and turns the object, passes the same values to global shader parameters and has the
 * derived class fit the grid textures to the walls. SetUpShaders() runs once, in OnCreated(), so
 * the builder must have assigned the walls by then.
 */
#include "DefaultPitViewController.h"

#include "MeasurementUnits.h"
#include "Scene.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

constexpr const char* SHADER_CULLING_MODE_PROPERTY = "CullingMode";
// The front faces of the walls point outwards. Without them, the user looks past the near side
// onto the inside of the far side.
constexpr float CULL_FRONT = 1;

// Returns a transparent texture with white dots or white lines. The lines are thick at the texture's upper and lower
// edge, and thin between its cells.
TexturePtr CreateGridTexture(bool isDotted) {
  constexpr int IMAGE_SIZE = 256, CELL_COUNT = 4, LINE_WIDTH = 3;  // pixels; cells per side; pixels
  // The transparent pixels are white too, so that the lines do not get dark edges when mipmaps
  // blend them with their surroundings.
  Image gridImage(IMAGE_SIZE, IMAGE_SIZE, WHITE.WithAlpha(0));
  for (int y = 0; y < IMAGE_SIZE; ++y)
    for (int x = 0; x < IMAGE_SIZE; ++x) {
      // Measures to the nearer of two lines: with a spacing of 64, position 70 gives 6, and
      // position 60 gives 4.
      const auto distanceToNearestLine = [](int position, int lineSpacing) {
        return std::min(position % lineSpacing, lineSpacing - position % lineSpacing);
      };
      const int lineDistanceX = distanceToNearestLine(x, IMAGE_SIZE / CELL_COUNT),
                lineDistanceY = distanceToNearestLine(y, IMAGE_SIZE / CELL_COUNT),
                edgeDistance = distanceToNearestLine(y, IMAGE_SIZE);
      float alpha = 0;
      // Dots have a radius of 5 pixels around the crossings, as 5 * 5 = 25. The thick line is
      // tested before the thin ones, because both conditions hold at the edge.
      if (isDotted)
        alpha = lineDistanceX * lineDistanceX + lineDistanceY * lineDistanceY <= 25 ? 0.8f : 0;
      else if (edgeDistance <= LINE_WIDTH)
        alpha = 0.95f;
      else if (lineDistanceX <= 1 || lineDistanceY <= 1)
        alpha = 0.3f;
      if (alpha > 0) gridImage.SetPixel(x, y, WHITE.WithAlpha(alpha));
    }
  return std::make_shared<Texture>(std::move(gridImage), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
}
const TexturePtr& LineTexture() {
  static const TexturePtr texture = CreateGridTexture(false);
  return texture;
}
const TexturePtr& DotTexture() {
  static const TexturePtr texture = CreateGridTexture(true);
  return texture;
}

}  // namespace

void SetPitShaderParameters(const PitViewConfiguration& pit) {
  SetGlobalShaderVector("PitViewPosition", Vector4(pit.Position, 0));
  SetGlobalShaderFloat("PitViewRadius", pit.Diameter * 0.5f);
  SetGlobalShaderFloat("PitViewHeight", pit.Height);
}

void DefaultPitViewController::SetCylinderHeightOffset(float fraction) {
  SetGlobalShaderFloat("CylinderHeightOffset", fraction);
}

void DefaultPitViewController::OnCreated() {
  // Must come first, because Configuration() reads through _pit.
  _pit = &SingletonOf<ScenePit>();
  SetUpShaders();
  ApplyConfiguration();
}

void DefaultPitViewController::OnEveryFrame() {
  ApplyConfiguration();
  UpdateGridTextures();
}

void DefaultPitViewController::ApplyConfiguration() {
  const PitViewConfiguration& pit = Configuration();
  Object().SetPosition(pit.Position);
  Object().SetLocalScale({pit.Diameter, pit.Height, pit.Diameter});
  const Vector3 cameraToPit = pit.Position - MainCamera().Position();
  // Turns only about the vertical axis. A pit straight ahead along z gives 0 degrees, one along x
  // gives 90. If the camera is exactly above the centre, atan2(0, 0) gives 0.
  Object().SetRotation(FromEuler({0, glm::degrees(std::atan2(cameraToPit.x, cameraToPit.z)), 0}));
  SetPitShaderParameters(pit);
}

void DefaultPitViewController::ApplyGridTexture(MeshRenderer& wall, const TexturePtr& gridTexture) const {
  const bool isImperial = CurrentMeasurementSystem == MeasurementSystem::Imperial;
  const auto repeatsPerMetre = static_cast<float>(isImperial ? MeterToFeetConverter(1) : 1);
  const PitViewConfiguration& pit = Configuration();
  Material& material = wall.OwnMaterial();
  material.SetMainTexture(gridTexture);
  material.SetTextureScale("_MainTex", Vector2(pit.Diameter, pit.Height) * repeatsPerMetre);
  // The wall's v runs from 0 at the bottom to 1 at the top. With a height of 2.5 m, it becomes
  // -2.5 to 0, so a thick line lies at the upper edge and at each full metre below it.
  material.SetTextureOffset("_MainTex", {material.TextureOffset("_MainTex").x, -pit.Height * repeatsPerMetre});
}

void CylinderPitViewController::SetUpShaders() {
  InnerWall->OwnMaterial().SetFloat(SHADER_CULLING_MODE_PROPERTY, CULL_FRONT);
  // This value is global: the pit that was set up last decides it for the whole scene.
  SetCylinderHeightOffset(VISIBLE_HEIGHT_FRACTION);
}
void CylinderPitViewController::UpdateGridTextures() {
  ApplyGridTexture(*InnerWall, LineTexture());
  ApplyGridTexture(*OuterWall, DotTexture());
}

void TransparentPitViewController::SetUpShaders() {
  InnerWall->OwnMaterial().SetFloat(SHADER_CULLING_MODE_PROPERTY, CULL_FRONT);
  SetCylinderHeightOffset(VISIBLE_HEIGHT_FRACTION);
}
void TransparentPitViewController::UpdateGridTextures() { ApplyGridTexture(*InnerWall, LineTexture()); }

}  // namespace plom
