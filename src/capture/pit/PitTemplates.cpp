#include <numbers>

#include "DefaultPitViewController.h"
#include "IPitViewBubble.h"
#include "MeshCollider.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

constexpr Colour EARTH_COLOUR{0.42f, 0.33f, 0.26f, 1}, BACKDROP_COLOUR{0.12f, 0.15f, 0.2f, 1},
    RIM_COLOUR{1, 0.8f, 0.2f, 1};
constexpr int CIRCLE_SEGMENT_COUNT = 72;

Vector2 PointOnCircle(int segment) {
  const float angle = 2 * std::numbers::pi_v<float> * static_cast<float>(segment) / CIRCLE_SEGMENT_COUNT;
  return {std::sin(angle) / 2, std::cos(angle) / 2};
}

// Returns the wall of a cylinder below the ground, with a radius of 0.5 and a height of 1, and optionally with a
// bottom. All front faces point outwards.
MeshPtr CreateWall(bool hasBottom) {
  constexpr float BOTTOM_HEIGHT = -1;
  MeshData mesh;
  for (int segment = 0; segment <= CIRCLE_SEGMENT_COUNT; ++segment) {
    const Vector2 point = PointOnCircle(segment);
    const float u = 3 * static_cast<float>(segment) / CIRCLE_SEGMENT_COUNT;  // makes the cells about as wide as high
    mesh.Positions.insert(mesh.Positions.end(), {{point.x, BOTTOM_HEIGHT, point.y}, {point.x, 0, point.y}});
    mesh.Uv0.insert(mesh.Uv0.end(), {{u, 0, 0, 0}, {u, 1, 0, 0}});
    if (segment == CIRCLE_SEGMENT_COUNT) break;
    const auto firstVertex = static_cast<std::uint32_t>(2 * segment);
    mesh.Indices().insert(mesh.Indices().end(), {firstVertex, firstVertex + 2, firstVertex + 1, firstVertex + 1,
                                                 firstVertex + 2, firstVertex + 3});
  }
  if (hasBottom) {  // the front faces of the bottom point down, so the user sees its back faces
    const auto centreVertex = static_cast<std::uint32_t>(mesh.Positions.size());
    mesh.Positions.emplace_back(0, BOTTOM_HEIGHT, 0);
    mesh.Uv0.emplace_back(0.12f, 0.12f, 0, 0);  // a transparent point of the grid texture, except for a few pit sizes
    for (int segment = 0; segment <= CIRCLE_SEGMENT_COUNT; ++segment) {
      const Vector2 point = PointOnCircle(segment);
      mesh.Positions.emplace_back(point.x, BOTTOM_HEIGHT, point.y);
      mesh.Uv0.emplace_back(0.12f, 0.12f, 0, 0);
      const auto edgeVertex = centreVertex + 1 + static_cast<std::uint32_t>(segment);
      if (segment > 0) mesh.Indices().insert(mesh.Indices().end(), {centreVertex, edgeVertex, edgeVertex - 1});
    }
  }
  mesh.RecalculateNormals();
  return std::make_shared<Mesh>(std::move(mesh));
}

// Returns a flat ring that surrounds the pit's wall at this height.
MeshPtr CreateRim(float height) {
  constexpr float OUTER_TO_INNER_RADIUS = 1.04f;
  MeshData mesh;
  for (int segment = 0; segment <= CIRCLE_SEGMENT_COUNT; ++segment) {
    const Vector2 point = PointOnCircle(segment);
    mesh.Positions.emplace_back(point.x, height, point.y);
    mesh.Positions.emplace_back(point.x * OUTER_TO_INNER_RADIUS, height, point.y * OUTER_TO_INNER_RADIUS);
    if (segment == CIRCLE_SEGMENT_COUNT) break;
    const auto firstVertex = static_cast<std::uint32_t>(2 * segment);
    mesh.Indices().insert(mesh.Indices().end(), {firstVertex, firstVertex + 1, firstVertex + 2, firstVertex + 2,
                                                 firstVertex + 1, firstVertex + 3});
  }
  mesh.RecalculateNormals();
  return std::make_shared<Mesh>(std::move(mesh));
}

// Adds a collider to the inside of the wall, so that the cursor hits the wall and not an object behind the pit. While
// the cursor is on the wall, the pit's bubble is shown.
void AddCollider(SceneObject& root, MeshRenderer& wall) {
  MeshData inwardMesh = wall.SharedMesh()->Data();
  std::ranges::reverse(inwardMesh.Indices());
  wall.Object().Add<MeshCollider>().SetMesh(std::make_shared<Mesh>(std::move(inwardMesh)));
  root.Add<PitViewTarget>();
}

MeshRenderer& AddMeshObject(SceneObject& root, const char* name, MeshPtr mesh, const char* shader, Colour colour) {
  auto& renderer = SceneObject::Create(name, &root)->Add<MeshRenderer>();
  renderer.SetSharedMesh(std::move(mesh));
  auto material = std::make_shared<Material>(shader);
  material->SetMainColour(colour);
  material->SetFloat("CullingMode", 0);
  renderer.SetSharedMaterial(std::move(material));
  return renderer;
}

void BuildCylinder(SceneObject& root) {
  auto& pitController = root.Add<CylinderPitViewController>();
  pitController.InnerWall = &AddMeshObject(root, "Backward", CreateWall(true), "PitWall", EARTH_COLOUR);
  AddCollider(root, *pitController.InnerWall);
  pitController.OuterWall = &AddMeshObject(root, "Forward", CreateWall(false), "VertexColour", WHITE.WithAlpha(0.35f));
  pitController.OuterWall->OwnMaterial().SetFloat("CullingMode", 2);
  for (const float rimHeight : {-1.0f, 0.0f})
    AddMeshObject(root, "Rim", CreateRim(rimHeight), "VertexColour", RIM_COLOUR);
}

void BuildPit(SceneObject& root) {
  auto& pitController = root.Add<TransparentPitViewController>();
  pitController.InnerWall = &AddMeshObject(root, "Backward", CreateWall(true), "PitWall", EARTH_COLOUR);
  AddCollider(root, *pitController.InnerWall);
  AddMeshObject(root, "Rim", CreateRim(0), "VertexColour", RIM_COLOUR);
}

// Builds a pit with dark walls. Through its opening, the user also sees objects far beyond the walls, down to the pit's
// depth.
void BuildPortal(SceneObject& root) {
  auto& pitController = root.Add<TransparentPitViewController>();
  pitController.InnerWall = &AddMeshObject(root, "Backward", CreateWall(true), "PitBackdrop", BACKDROP_COLOUR);
  AddMeshObject(root, "Rim", CreateRim(0), "VertexColour", RIM_COLOUR);
}

}  // namespace

Template PitBuilderOf(PitViewType type) {
  switch (type) {
    case PitViewType::Cylinder: return &BuildCylinder;
    case PitViewType::Pit: return &BuildPit;
    case PitViewType::Portal: return &BuildPortal;
  }
  throw std::out_of_range("There is no pit of the type " + ToText(type) + ": pitViewType");
}

}  // namespace plom
