#include "ScannedGround.h"

#include <map>

namespace plom {
namespace {

constexpr float CELL = 0.1f, REACH = 2.5f;  // metres

}  // namespace

ScannedGround::ScannedGround(const Scenario& scenario) {
  for (const char* command : {"trench", "table", "hedge", "house"})
    for (const FileLine& line : scenario.Lines(command)) {
      const glm::vec2 corner(line.Number(0, "metres east"), line.Number(1, "metres north"));
      const auto height = static_cast<float>(line.Number(4, "a height or a depth"));
      _steps.push_back({corner, corner + glm::vec2(line.Number(2, "a width"), line.Number(3, "a length")),
                        line.Command() == "trench" ? -height : height});
    }
}

float ScannedGround::HeightAt(const glm::vec2& position) const {
  for (const Step& step : _steps)
    if (glm::all(glm::greaterThan(position, step.SouthWest)) && glm::all(glm::lessThan(position, step.NorthEast)))
      return step.Height;
  return 0;
}

bool ScannedGround::ScanFrom(const glm::vec3& phone) {
  const std::size_t previousCount = _scannedCells.size();
  const int reach = static_cast<int>(REACH / CELL), east = static_cast<int>(std::floor(phone.x / CELL)),
            north = static_cast<int>(std::floor(phone.z / CELL));
  for (int x = -reach; x <= reach; ++x)
    for (int z = -reach; z <= reach; ++z)
      if (x * x + z * z <= reach * reach) _scannedCells.emplace(east + x, north + z);
  return _scannedCells.size() > previousCount;
}

ArMeshChunk ScannedGround::Mesh() const {
  ArMeshChunk mesh;
  mesh.Id = *Guid::Parse("5ca11ed0-0000-4000-8000-000000000001");
  std::map<std::pair<int, int>, std::uint32_t> corners;
  const auto cornerAt = [&](int east, int north) {
    const auto [corner, isNew] = corners.emplace(std::pair(east, north), mesh.Positions.size());
    const glm::vec2 position(static_cast<float>(east) * CELL, static_cast<float>(north) * CELL);
    if (isNew) mesh.Positions.emplace_back(position.x, HeightAt(position), position.y);
    return corner->second;
  };
  for (const auto& [east, north] : _scannedCells) {
    const std::uint32_t southWest = cornerAt(east, north), northWest = cornerAt(east, north + 1),
                        northEast = cornerAt(east + 1, north + 1), southEast = cornerAt(east + 1, north);
    mesh.Indices.insert(mesh.Indices.end(), {southWest, northWest, northEast, southWest, northEast, southEast});
  }
  return mesh;
}

}  // namespace plom
