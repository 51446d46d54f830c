#include "MapProjectionRenderer.h"

#include "DirectionArrows.h"
#include "ProceduralMeshUtils.h"

namespace plom {
namespace {

MaterialPtr Painted(Colour colour) {
  auto material = std::make_shared<Material>("Projection");
  material->SetMainColour(colour);
  material->SetRenderQueue(QUEUE_TRANSPARENT - 1);  // beneath the arrows
  return material;
}

Colour Brightest(Colour colour) {
  const float strongest = std::max({colour.R, colour.G, colour.B});
  if (strongest <= 0) return WHITE.WithAlpha(colour.A);
  return {colour.R / strongest, colour.G / strongest, colour.B / strongest, colour.A};
}

}  // namespace

void MapProjectionRenderer::OnCreated() { Object().GetOrAdd<MeshRenderer>(); }

VertexRenderer::MeshMaker MapProjectionRenderer::PrepareMesh() {
  return [line = Vertices(), halfWidth = Width / 2] {
    constexpr float LIFT = 0.0001f;  // metres, so that the map does not shine through
    using namespace ProceduralMeshUtils;
    NodePairs rightHalf, leftHalf;
    for (std::size_t i = 0; i < line.size(); ++i) {
      const std::size_t stretch = std::min(i, line.size() - 2);
      const Vector3 middle = line[i] + UP * LIFT;
      const auto [right, left] = PointsToLineVertices(line[stretch + 1] - line[stretch], middle, halfWidth, UP);
      rightHalf.insert(rightHalf.end(), {middle, right});
      leftHalf.insert(leftHalf.end(), {left, middle});
    }
    MeshData band = ProcessLineMesh(rightHalf, true);
    const MeshData left = ProcessLineMesh(leftHalf, true);
    const auto first = static_cast<std::uint32_t>(band.Positions.size());
    band.Positions.insert(band.Positions.end(), left.Positions.begin(), left.Positions.end());
    band.Submeshes.emplace_back();
    for (const std::uint32_t index : left.Indices()) band.Submeshes.back().Indices.push_back(first + index);
    band.Uv0.assign(band.Positions.size(), Vector4(0));
    band.RecalculateNormals();
    return band;
  };
}

void MapProjectionRenderer::OnBuilt() {
  constexpr float LIFT = 0.001f;  // metres, on top of the band
  Object().Get<MeshRenderer>()->SetSharedMaterials({Painted(MainColor), Painted(Brightest(MainColor))});
  if (!ShowDirection) return;
  std::vector<Vector3> line = Vertices();
  for (Vector3& vertex : line) vertex.y += LIFT;
  PlaceDirectionArrows(Object(), line, DirectionInterval, {Direction, DirectionScale, Painted(MainColor), true});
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
