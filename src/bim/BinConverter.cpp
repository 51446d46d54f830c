#include "BinConverter.h"

#include <span>

#include "BarycentricCoordinatesBakery.h"
#include "LogManager.h"

namespace plom {
namespace {

constexpr float FARTHEST_PLACE = 1e6f;  // metres from the node's origin

ILog& Log() {
  static const LogPtr log = LogManager::GetLogger<BaseBinConverter>();
  return *log;
}

std::size_t CornersOf(MeshTopology topology) {
  return topology == MeshTopology::Triangles ? 3 : topology == MeshTopology::Lines ? 2 : 1;
}

// Formats may leave normals out, or fill them with 0: there the light falls as the triangles lie.
void CompleteNormals(MeshData& data) {
  const auto isGiven = [](const Vector3& normal) { return glm::dot(normal, normal) > 0; };
  if (data.Normals.size() == data.Positions.size() && std::ranges::all_of(data.Normals, isGiven)) return;
  const std::vector<Vector3> given = std::exchange(data.Normals, {});
  data.RecalculateNormals();
  for (std::size_t i = 0; i < given.size(); ++i)
    if (isGiven(given[i])) data.Normals[i] = given[i];
}

ConvertedChunk ConvertUnlessStopped(const BaseBinConverter::Conversion& convert, const std::stop_token& stop) {
  return stop.stop_requested() ? ConvertedChunk() : convert();
}

}  // namespace

int BaseBinConverter::QueueForConversion(const BimNodePtr& node, const NodeResources& resources, std::stop_token stop) {
  const std::vector<Conversion> conversions = Plan(*node, resources);
  for (const Conversion& convert : conversions)
    _conversionQueue.push_back({node, stop, RunJob([convert, stop] { return ConvertUnlessStopped(convert, stop); })});
  if (!conversions.empty()) _conversionQueue.back().IsLast = true;
  return static_cast<int>(conversions.size());
}

std::optional<BaseBinConverter::Result> BaseBinConverter::TryGetResult() {
  while (!_conversionQueue.empty() && _conversionQueue.front().Conversion->IsDone()) {
    Result next = std::move(_conversionQueue.front());
    _conversionQueue.pop_front();
    if (next.IsLast) Log().LogTraceFormat("Node {0} removed", next.Node->CompositeId);
    if (!next.Stop.stop_requested()) return next;
    Log().LogTraceFormat("Node {0} canceled and element skipped", next.Node->CompositeId);
  }
  return std::nullopt;
}

std::vector<const ConvertedChunk*> BaseBinConverter::Upcoming() const {
  constexpr std::size_t MOST = 64;
  std::vector<const ConvertedChunk*> chunks;
  for (const Result& next : _conversionQueue) {
    if (chunks.size() == MOST || !next.Conversion->IsDone()) break;
    if (!next.Conversion->Failure()) chunks.push_back(&next.Conversion->Result());
  }
  return chunks;
}

void VertexBudget::Spend(std::uint64_t vertices) {
  if (vertices > _left) throw std::runtime_error("The model has more vertices than it can hold.");
  _left -= vertices;
}

void SplitTransparentTriangles(MeshData& data, std::vector<MaterialDescription>& looks) {
  const auto isClear = [&](std::uint32_t corner) { return corner < data.Colours.size() && data.Colours[corner].A < 1; };
  if (std::ranges::none_of(data.Colours, [](const Colour& colour) { return colour.A < 1; })) return;
  looks.resize(data.Submeshes.size());
  for (std::size_t i = 0, count = looks.size(); i < count; ++i) {
    if (looks[i].IsTransparent || data.Submeshes[i].Topology != MeshTopology::Triangles) continue;
    std::vector<std::uint32_t> opaque, glass;
    const std::vector<std::uint32_t>& corners = data.Submeshes[i].Indices;
    for (std::size_t c = 0; c + 2 < corners.size(); c += 3) {
      auto& kind = isClear(corners[c]) || isClear(corners[c + 1]) || isClear(corners[c + 2]) ? glass : opaque;
      kind.insert(kind.end(), &corners[c], &corners[c] + 3);
    }
    if (glass.empty()) continue;
    if (opaque.empty()) {
      looks[i].IsTransparent = true;
      continue;
    }
    data.Submeshes[i].Indices = std::move(opaque);
    data.Submeshes.push_back({std::move(glass)});
    looks.push_back(looks[i]);
    looks.back().IsTransparent = true;
  }
}

bool RemoveOutliers(MeshData& data) {
  const auto isNear = [](const Vector3& place) {  // what is no number is not
    return std::abs(place.x) <= FARTHEST_PLACE && std::abs(place.y) <= FARTHEST_PLACE &&
           std::abs(place.z) <= FARTHEST_PLACE;
  };
  if (std::ranges::all_of(data.Positions, isNear)) return true;
  bool isAnyLeft = false;
  for (Submesh& submesh : data.Submeshes) {
    const std::size_t step = CornersOf(submesh.Topology);
    std::vector<std::uint32_t> kept;
    for (std::size_t i = 0; i + step <= submesh.Indices.size(); i += step) {
      const std::span corners(&submesh.Indices[i], step);
      if (std::ranges::all_of(corners, [&](auto index) { return isNear(data.Positions.at(index)); }))
        kept.insert(kept.end(), corners.begin(), corners.end());
    }
    submesh.Indices = std::move(kept);
    isAnyLeft |= !submesh.Indices.empty();
  }
  if (!isAnyLeft) return false;
  const Vector3 within = *std::ranges::find_if(data.Positions, isNear);
  for (Vector3& place : data.Positions)
    if (!isNear(place)) place = within;
  return true;
}

MeshPtr FinishMesh(MeshData data) {
  const std::size_t count = data.Positions.size();
  for (const Submesh& submesh : data.Submeshes)
    for (const std::uint32_t index : submesh.Indices)
      if (index >= count) throw std::runtime_error("A triangle of the model has a corner that is not there.");
  if (!RemoveOutliers(data)) throw std::runtime_error("The model lies nowhere near its place.");
  CompleteNormals(data);

  std::vector<std::uint32_t> triangles;
  for (const Submesh& submesh : data.Submeshes)
    if (submesh.Topology == MeshTopology::Triangles)
      triangles.insert(triangles.end(), submesh.Indices.begin(), submesh.Indices.end());
  data.Uv0.resize(count, Vector4(0));
  const auto markers = BarycentricCoordinatesBakery::GenerateBarycentricMass(count, triangles);
  for (std::size_t i = 0; i < count; ++i)
    data.Uv0[i] = BarycentricCoordinatesBakery::BakeBarycentricToUV(data.Uv0[i], markers[i]);
  for (const Submesh& submesh : data.Submeshes)  // a line is an edge all along
    if (submesh.Topology == MeshTopology::Lines)
      for (const std::uint32_t index : submesh.Indices) data.Uv0[index].z = 1;
  return std::make_shared<Mesh>(std::move(data));
}

}  // namespace plom
