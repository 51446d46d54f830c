#include <numbers>

#include "DefaultPitViewController.h"
#include "IPitViewBubble.h"
#include "MeshCollider.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

constexpr Colour EARTH{0.42f, 0.33f, 0.26f, 1}, DEEP{0.12f, 0.15f, 0.2f, 1}, RIM{1, 0.8f, 0.2f, 1};
constexpr int SIDES = 72;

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
  pit.ForwardCylinder->OwnMaterial().SetFloat("CullingMode", 2);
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

}  // namespace plom
