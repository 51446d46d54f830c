#include "DefaultPitViewController.h"

#include <numbers>

#include "IPitViewBubble.h"
#include "MeshCollider.h"
#include "Scene.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

constexpr const char* SHADER_CULLING_MODE_PROPERTY = "CullingMode";
constexpr float CULL_FRONT = 1;
constexpr float METRES_PER_FOOT = 0.3048f;
constexpr Colour EARTH{0.42f, 0.33f, 0.26f, 1}, DEEP{0.12f, 0.15f, 0.2f, 1}, RIM{1, 0.8f, 0.2f, 1};
constexpr int SIDES = 72;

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

Vector2 OnCircle(int side) {
  const float angle = 2 * std::numbers::pi_v<float> * static_cast<float>(side) / SIDES;
  return {std::sin(angle) / 2, std::cos(angle) / 2};
}

// A wall of radius 0.5 from the ground down, with or without a bottom. Its front faces outwards, a bottom's upwards.
MeshPtr MakeWall(bool hasBottom) {
  constexpr float LOW = -1;
  MeshData mesh;
  for (int side = 0; side <= SIDES; ++side) {
    const Vector2 place = OnCircle(side);
    const float u = 3 * static_cast<float>(side) / SIDES;  // about as wide as high
    mesh.Positions.insert(mesh.Positions.end(), {{place.x, LOW, place.y}, {place.x, 0, place.y}});
    mesh.Uv0.insert(mesh.Uv0.end(), {{u, 0, 0, 0}, {u, 1, 0, 0}});
    if (side == SIDES) break;
    const auto first = static_cast<std::uint32_t>(2 * side);
    mesh.Indices().insert(mesh.Indices().end(), {first, first + 2, first + 1, first + 1, first + 2, first + 3});
  }
  if (hasBottom) {  // seen with the back faces, like the wall's inside
    const auto middle = static_cast<std::uint32_t>(mesh.Positions.size());
    mesh.Positions.emplace_back(0, LOW, 0);
    mesh.Uv0.emplace_back(0.12f, 0.12f, 0, 0);  // between the lines
    for (int side = 0; side <= SIDES; ++side) {
      const Vector2 place = OnCircle(side);
      mesh.Positions.emplace_back(place.x, LOW, place.y);
      mesh.Uv0.emplace_back(0.12f, 0.12f, 0, 0);
      const auto corner = middle + 1 + static_cast<std::uint32_t>(side);
      if (side > 0) mesh.Indices().insert(mesh.Indices().end(), {middle, corner, corner - 1});
    }
  }
  mesh.RecalculateNormals();
  return std::make_shared<Mesh>(std::move(mesh));
}

// The edge of the opening, a little above the ground.
MeshPtr MakeRim(float height) {
  constexpr float WIDTH = 1.04f;
  MeshData mesh;
  for (int side = 0; side <= SIDES; ++side) {
    const Vector2 place = OnCircle(side);
    mesh.Positions.emplace_back(place.x, height, place.y);
    mesh.Positions.emplace_back(place.x * WIDTH, height, place.y * WIDTH);
    if (side == SIDES) break;
    const auto first = static_cast<std::uint32_t>(2 * side);
    mesh.Indices().insert(mesh.Indices().end(), {first, first + 1, first + 2, first + 2, first + 1, first + 3});
  }
  mesh.RecalculateNormals();
  return std::make_shared<Mesh>(std::move(mesh));
}

// The cursor meets the inside before whatever lies beyond the pit.
void AddCollider(SceneObject& root, MeshRenderer& wall) {
  MeshData inwards = wall.SharedMesh()->Data();
  std::ranges::reverse(inwards.Indices());
  wall.Object().Add<MeshCollider>().SetMesh(std::make_shared<Mesh>(std::move(inwards)));
  root.Add<PitViewTarget>();
}

MeshRenderer& AddPart(SceneObject& root, const char* name, MeshPtr mesh, const char* shader, Colour colour) {
  auto& renderer = SceneObject::Create(name, &root)->Add<MeshRenderer>();
  renderer.SetSharedMesh(std::move(mesh));
  auto material = std::make_shared<Material>(shader);
  material->SetMainColour(colour);
  material->SetFloat("CullingMode", 0);
  renderer.SetSharedMaterial(std::move(material));
  return renderer;
}

void BuildCylinder(SceneObject& root) {
  auto& pit = root.Add<CylinderPitViewController>();
  pit.BackwardCylinder = &AddPart(root, "Backward", MakeWall(true), "PitWall", EARTH);
  AddCollider(root, *pit.BackwardCylinder);
  pit.ForwardCylinder = &AddPart(root, "Forward", MakeWall(false), "VertexColour", WHITE.WithAlpha(0.35f));
  pit.ForwardCylinder->OwnMaterial().SetFloat(SHADER_CULLING_MODE_PROPERTY, 2);
  for (const float height : {-1.0f, 0.0f}) AddPart(root, "Rim", MakeRim(height), "VertexColour", RIM);
}

void BuildPit(SceneObject& root) {
  auto& pit = root.Add<TransparentPitViewController>();
  pit.BackwardCylinder = &AddPart(root, "Backward", MakeWall(true), "PitWall", EARTH);
  AddCollider(root, *pit.BackwardCylinder);
  AddPart(root, "Rim", MakeRim(0), "VertexColour", RIM);
}

// Nothing but the opening: what lies behind it is seen as far as the pit is deep, whatever its distance.
void BuildPortal(SceneObject& root) {
  auto& pit = root.Add<TransparentPitViewController>();
  pit.BackwardCylinder = &AddPart(root, "Backward", MakeWall(true), "PitBackdrop", DEEP);
  AddPart(root, "Rim", MakeRim(0), "VertexColour", RIM);
}

}  // namespace

Template PitTemplate(PitViewType type) {
  switch (type) {
    case PitViewType::Cylinder: return &BuildCylinder;
    case PitViewType::Pit: return &BuildPit;
    case PitViewType::Portal: return &BuildPortal;
  }
  throw std::out_of_range("There is no pit of the type " + ToText(type) + ": pitViewType");
}

void PublishPit(const PitViewConfiguration& pit) {
  SetGlobalVector("PitViewPosition", Vector4(pit.Position, 0));
  SetGlobalFloat("PitViewRadius", pit.Diameter * 0.5f);
  SetGlobalFloat("PitViewHeight", pit.Height);
}

void DefaultPitViewController::SetCylinderHeightOffset(float share) { SetGlobalFloat("CylinderHeightOffset", share); }

void DefaultPitViewController::OnCreated() {
  _pit = &SingletonOf<ScenePit>();
  StartKind();
  FollowConfiguration();
}

void DefaultPitViewController::OnEveryFrame() {
  FollowConfiguration();
  UpdateKind();
}

void DefaultPitViewController::FollowConfiguration() {
  const PitViewConfiguration& pit = Configuration();
  Object().SetPosition(pit.Position);
  Object().SetLocalScale({pit.Diameter, pit.Height, pit.Diameter});
  const Vector3 away = pit.Position - MainCamera().Position();
  Object().SetRotation(FromEuler({0, glm::degrees(std::atan2(away.x, away.z)), 0}));
  PublishPit(pit);
}

void DefaultPitViewController::MarkDepth(MeshRenderer& wall, const TexturePtr& grid) const {
  const float unit = CurrentMeasurementSystem == MeasurementSystem::Imperial ? METRES_PER_FOOT : 1;
  const PitViewConfiguration& pit = Configuration();
  Material& material = wall.OwnMaterial();
  material.SetMainTexture(grid);
  material.SetTextureScale("_MainTex", Vector2(pit.Diameter, pit.Height) / unit);
  material.SetTextureOffset("_MainTex", {material.TextureOffset("_MainTex").x, -pit.Height / unit});
}

void CylinderPitViewController::StartKind() {
  BackwardCylinder->OwnMaterial().SetFloat(SHADER_CULLING_MODE_PROPERTY, CULL_FRONT);
  SetCylinderHeightOffset(HEIGHT_OFFSET);
}
void CylinderPitViewController::UpdateKind() {
  MarkDepth(*BackwardCylinder, Lines());
  MarkDepth(*ForwardCylinder, Dots());
}

void TransparentPitViewController::StartKind() {
  BackwardCylinder->OwnMaterial().SetFloat(SHADER_CULLING_MODE_PROPERTY, CULL_FRONT);
  SetCylinderHeightOffset(HEIGHT_OFFSET);
}
void TransparentPitViewController::UpdateKind() { MarkDepth(*BackwardCylinder, Lines()); }

}  // namespace plom
