/*
 * Builds a flat line as two strips side by side, each in a submesh of its own, and colours them
 * with two materials. The mesh maker works on copies of the vertices and the width. OnMeshBuilt
 * then assigns the materials in the order of the submeshes and, if ShowDirection is set, places
 * arrows along the same vertices.
 */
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
  // Black has no hue to keep and would divide by zero, so it becomes white. Otherwise, (0.2, 0.4,
  // 0.1) becomes (0.5, 1, 0.25).
  if (maxChannel <= 0) return WHITE.WithAlpha(colour.A);
  return {colour.R / maxChannel, colour.G / maxChannel, colour.B / maxChannel, colour.A};
}

}  // namespace

void MapProjectionRenderer::OnCreated() { Object().GetOrAdd<MeshRenderer>(); }

VertexRenderer::MeshMaker MapProjectionRenderer::CreateMeshMaker() {
  return [line = Vertices(), halfWidth = Width / 2] {
    constexpr float HEIGHT_ABOVE_MAP = 0.0001f;  // metres; otherwise the map would be visible through the line
    using namespace ProceduralMeshUtils;
    NodePairs rightHalfNodes, leftHalfNodes;
    for (std::size_t i = 0; i < line.size(); ++i) {
      // The last vertex starts no segment, so it takes the direction of the one before it: of 4
      // vertices, the last uses segment 2.
      const std::size_t segmentIndex = std::min(i, line.size() - 2);
      const Vector3 raisedVertex = line[i] + UP * HEIGHT_ABOVE_MAP;
      const auto [rightEdge, leftEdge] =
          PointsToLineVertices(line[segmentIndex + 1] - line[segmentIndex], raisedVertex, halfWidth, UP);
      // Both strips list their left node first, so that their triangles face the same way.
      rightHalfNodes.insert(rightHalfNodes.end(), {raisedVertex, rightEdge});
      leftHalfNodes.insert(leftHalfNodes.end(), {leftEdge, raisedVertex});
    }
    MeshData mesh = ProcessLineMesh(rightHalfNodes, true);
    const MeshData leftMesh = ProcessLineMesh(leftHalfNodes, true);
    const auto firstLeftIndex = static_cast<std::uint32_t>(mesh.Positions.size());
    mesh.Positions.insert(mesh.Positions.end(), leftMesh.Positions.begin(), leftMesh.Positions.end());
    mesh.Submeshes.emplace_back();
    // The left strip's positions follow those of the right one, so its indices shift: after 4
    // positions, index 0 becomes 4.
    for (const std::uint32_t index : leftMesh.Indices())
      mesh.Submeshes.back().Indices.push_back(firstLeftIndex + index);
    // Only positions and indices were joined, so the UVs are set anew for both strips, one per
    // position.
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
  // These vertices lack the 0.0001 m added to the mesh, so the arrows' line is 0.0009 m above it.
  for (Vector3& vertex : line) vertex.y += ARROW_HEIGHT;
  PlaceDirectionArrows(Object(), line, DirectionInterval, {Direction, DirectionScale, CreateMaterial(MainColor), true});
}

void MapProjectionRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  VertexRenderer::CopyTo(copy, map);
  auto& rendererCopy = static_cast<MapProjectionRenderer&>(copy);
  rendererCopy.Width = Width;
  rendererCopy.DirectionInterval = DirectionInterval;
  rendererCopy.DirectionScale = DirectionScale;
  rendererCopy.ShowDirection = ShowDirection;
  rendererCopy.Direction = Direction;
  rendererCopy.MainColor = MainColor;
}

}  // namespace plom
