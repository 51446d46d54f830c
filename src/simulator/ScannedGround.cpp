/*
 * Keeps the ground that the sensor has seen as a set of grid cells. The constructor turns the
 * scenario's objects into rectangles with a height, ScanGroundFrom() adds the cells around the
 * phone, and Mesh() builds the whole mesh anew from the cells, with heights from
 * SurfaceHeightAt(). Cells stay until Clear().
 */
#include "ScannedGround.h"

#include <map>

namespace plom {
namespace {

constexpr float CELL_SIZE = 0.1f, SCAN_RADIUS = 2.5f;  // metres

}  // namespace

ScannedGround::ScannedGround(const Scenario& scenario) {
  for (const char* command : {"trench", "table", "hedge", "house"})
    for (const FileLine& line : scenario.FindLines(command)) {
      const glm::vec2 southWestCorner(line.NumberArgument(0, "metres east"), line.NumberArgument(1, "metres north"));
      const auto heightOrDepth = static_cast<float>(line.NumberArgument(4, "a height or a depth"));
      _siteObjects.push_back(
          {southWestCorner,
           southWestCorner + glm::vec2(line.NumberArgument(2, "a width"), line.NumberArgument(3, "a length")),
           line.Command() == "trench" ? -heightOrDepth : heightOrDepth});
    }
}

float ScannedGround::SurfaceHeightAt(const glm::vec2& position) const {
  // Where objects overlap, the first one wins, in the order trench, table, hedge, house. Points
  // exactly on an edge count as ground.
  for (const SiteObject& siteObject : _siteObjects)
    if (glm::all(glm::greaterThan(position, siteObject.SouthWest)) &&
        glm::all(glm::lessThan(position, siteObject.NorthEast)))
      return siteObject.Height;
  return 0;
}

bool ScannedGround::ScanGroundFrom(const glm::vec3& phonePosition) {
  const std::size_t cellCountBeforeScan = _scannedCells.size();
  // Rounds down with floor, because a cast would round towards zero: x = -0.05 lies in cell -1,
  // not 0. The radius is 25 cells.
  const int radiusInCells = static_cast<int>(SCAN_RADIUS / CELL_SIZE),
            phoneCellEast = static_cast<int>(std::floor(phonePosition.x / CELL_SIZE)),
            phoneCellNorth = static_cast<int>(std::floor(phonePosition.z / CELL_SIZE));
  for (int x = -radiusInCells; x <= radiusInCells; ++x)
    for (int z = -radiusInCells; z <= radiusInCells; ++z)
      if (x * x + z * z <= radiusInCells * radiusInCells) _scannedCells.emplace(phoneCellEast + x, phoneCellNorth + z);
  // The set ignores cells it already has, so its size changes only if a cell is new.
  return _scannedCells.size() > cellCountBeforeScan;
}

ArMeshChunk ScannedGround::Mesh() const {
  ArMeshChunk mesh;
  mesh.Id = *Guid::Parse("5ca11ed0-0000-4000-8000-000000000001");
  std::map<std::pair<int, int>, std::uint32_t> vertexIndexes;
  const auto vertexIndexAt = [&](int eastIndex, int northIndex) {
    // Cells share the vertices at their corners. A new corner gets the index that its position is
    // about to have in mesh.Positions.
    const auto [vertex, isNewVertex] = vertexIndexes.emplace(std::pair(eastIndex, northIndex), mesh.Positions.size());
    const glm::vec2 position(static_cast<float>(eastIndex) * CELL_SIZE, static_cast<float>(northIndex) * CELL_SIZE);
    if (isNewVertex) mesh.Positions.emplace_back(position.x, SurfaceHeightAt(position), position.y);
    return vertex->second;
  };
  for (const auto& [eastIndex, northIndex] : _scannedCells) {
    const std::uint32_t southWestIndex = vertexIndexAt(eastIndex, northIndex),
                        northWestIndex = vertexIndexAt(eastIndex, northIndex + 1),
                        northEastIndex = vertexIndexAt(eastIndex + 1, northIndex + 1),
                        southEastIndex = vertexIndexAt(eastIndex + 1, northIndex);
    // Two triangles for each cell, both clockwise when seen from above.
    mesh.Indices.insert(mesh.Indices.end(), {southWestIndex, northWestIndex, northEastIndex, southWestIndex,
                                             northEastIndex, southEastIndex});
  }
  return mesh;
}

}  // namespace plom
