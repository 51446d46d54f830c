#include "MapProjectionRenderer.h"

#include "DirectionArrows.h"
#include "ProceduralMeshUtils.h"

namespace plom {
namespace {

MaterialPtr CreateMaterial(Colour colour) {
  auto material = std::make_shared<Material>("Projection");
  material->SetMainColour(colour);
  material->SetRenderQueue(QUEUE_TRANSPARENT - 1);  // drawn before the arrows, which are on top
  return material;
}

Colour WithFullBrightness(Colour colour) {
  const float maxChannel = std::max({colour.R, colour.G, colour.B});
  if (maxChannel <= 0) return WHITE.WithAlpha(colour.A);
  return {colour.R / maxChannel, colour.G / maxChannel, colour.B / maxChannel, colour.A};
}

}  // namespace

void MapProjectionRenderer::OnCreated() { Object().GetOrAdd<MeshRenderer>(); }

VertexRenderer::MeshMaker MapProjectionRenderer::PrepareMesh() {
  return [line = Vertices(), halfWidth = Width / 2] {
    constexpr float HEIGHT_ABOVE_MAP = 0.0001f;  // metres; otherwise the map would be visible through the line
    using namespace ProceduralMeshUtils;
    NodePairs rightHalf, leftHalf;
    for (std::size_t i = 0; i < line.size(); ++i) {
      const std::size_t segmentIndex = std::min(i, line.size() - 2);
      const Vector3 middle = line[i] + UP * HEIGHT_ABOVE_MAP;
      const auto [rightEdge, leftEdge] =
          PointsToLineVertices(line[segmentIndex + 1] - line[segmentIndex], middle, halfWidth, UP);
      rightHalf.insert(rightHalf.end(), {middle, rightEdge});
      leftHalf.insert(leftHalf.end(), {leftEdge, middle});
    }
    MeshData mesh = ProcessLineMesh(rightHalf, true);
    const MeshData leftMesh = ProcessLineMesh(leftHalf, true);
    const auto firstLeftIndex = static_cast<std::uint32_t>(mesh.Positions.size());
    mesh.Positions.insert(mesh.Positions.end(), leftMesh.Positions.begin(), leftMesh.Positions.end());
    mesh.Submeshes.emplace_back();
    for (const std::uint32_t index : leftMesh.Indices())
      mesh.Submeshes.back().Indices.push_back(firstLeftIndex + index);
    mesh.Uv0.assign(mesh.Positions.size(), Vector4(0));
    mesh.RecalculateNormals();
    return mesh;
  };
}

void MapProjectionRenderer::OnMeshBuilt() {
  constexpr float ARROW_HEIGHT = 0.001f;  // metres from the line up to its arrows
  Object().Get<MeshRenderer>()->SetSharedMaterials(
      {CreateMaterial(MainColor), CreateMaterial(WithFullBrightness(MainColor))});
  if (!ShowDirection) return;
  std::vector<Vector3> line = Vertices();
  for (Vector3& vertex : line) vertex.y += ARROW_HEIGHT;
  PlaceDirectionArrows(Object(), line, DirectionInterval, {Direction, DirectionScale, CreateMaterial(MainColor), true});
}

void MapProjectionRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  VertexRenderer::CopyTo(copy, map);
  auto& other = static_cast<MapProjectionRenderer&>(copy);
  other.Width = Width;
  other.DirectionInterval = DirectionInterval;
  other.DirectionScale = DirectionScale;
  other.ShowDirection = ShowDirection;
  other.Direction = Direction;
  other.MainColor = MainColor;
}

}  // namespace plom
