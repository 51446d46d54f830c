#include "BinConverter.h"

#include <span>

#include "BarycentricCoordinatesBakery.h"
#include "LogManager.h"

namespace plom {
namespace {

constexpr float MAX_COORDINATE = 1e6f;  // metres from the node's origin; farther vertices are invalid

ILog& Log() {
  static const LogPtr log = LogManager::GetLogger<BaseBinConverter>();
  return *log;
}

std::size_t VerticesPerPrimitive(MeshTopology topology) {
  return topology == MeshTopology::Triangles ? 3 : topology == MeshTopology::Lines ? 2 : 1;
}

// Files may have no normals, or normals of length 0. These are replaced by normals calculated from the triangles.
void CompleteNormals(MeshData& data) {
  const auto isNormalGiven = [](const Vector3& normal) { return glm::dot(normal, normal) > 0; };
  if (data.Normals.size() == data.Positions.size() && std::ranges::all_of(data.Normals, isNormalGiven)) return;
  const std::vector<Vector3> given = std::exchange(data.Normals, {});
  data.RecalculateNormals();
  for (std::size_t i = 0; i < given.size(); ++i)
    if (isNormalGiven(given[i])) data.Normals[i] = given[i];
}

ConvertedChunk ConvertUnlessStopped(const BaseBinConverter::Conversion& convert, const std::stop_token& stop) {
  return stop.stop_requested() ? ConvertedChunk() : convert();
}

}  // namespace

int BaseBinConverter::QueueForConversion(const BimNodePtr& node, const NodeResources& resources, std::stop_token stop) {
  const std::vector<Conversion> conversions = CreateConversions(*node, resources);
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

std::vector<const ConvertedChunk*> BaseBinConverter::NextReadyChunks() const {
  constexpr std::size_t MAX_COUNT = 64;
  std::vector<const ConvertedChunk*> chunks;
  for (const Result& result : _conversionQueue) {
    if (chunks.size() == MAX_COUNT || !result.Conversion->IsDone()) break;
    if (!result.Conversion->Failure()) chunks.push_back(&result.Conversion->Result());
  }
  return chunks;
}

void VertexBudget::Spend(std::uint64_t vertices) {
  if (vertices > _remainingVertices) throw std::runtime_error("The model has more vertices than its file can contain.");
  _remainingVertices -= vertices;
}

void SplitTransparentTriangles(MeshData& data, std::vector<MaterialDescription>& descriptions) {
  const auto isTransparent = [&](std::uint32_t vertex) {
    return vertex < data.Colours.size() && data.Colours[vertex].A < 1;
  };
  if (std::ranges::none_of(data.Colours, [](const Colour& colour) { return colour.A < 1; })) return;
  descriptions.resize(data.Submeshes.size());
  for (std::size_t i = 0, count = descriptions.size(); i < count; ++i) {
    if (descriptions[i].IsTransparent || data.Submeshes[i].Topology != MeshTopology::Triangles) continue;
    std::vector<std::uint32_t> opaque, transparent;
    const std::vector<std::uint32_t>& indices = data.Submeshes[i].Indices;
    for (std::size_t j = 0; j + 2 < indices.size(); j += 3) {
      auto& target = isTransparent(indices[j]) || isTransparent(indices[j + 1]) || isTransparent(indices[j + 2])
                         ? transparent
                         : opaque;
      target.insert(target.end(), &indices[j], &indices[j] + 3);
    }
    if (transparent.empty()) continue;
    if (opaque.empty()) {
      descriptions[i].IsTransparent = true;
      continue;
    }
    data.Submeshes[i].Indices = std::move(opaque);
    data.Submeshes.push_back({std::move(transparent)});
    descriptions.push_back(descriptions[i]);
    descriptions.back().IsTransparent = true;
  }
}

bool RemoveOutliers(MeshData& data) {
  const auto isValid = [](const Vector3& position) {  // false for NaN
    return std::abs(position.x) <= MAX_COORDINATE && std::abs(position.y) <= MAX_COORDINATE &&
           std::abs(position.z) <= MAX_COORDINATE;
  };
  if (std::ranges::all_of(data.Positions, isValid)) return true;
  bool hasPrimitives = false;
  for (Submesh& submesh : data.Submeshes) {
    const std::size_t verticesPerPrimitive = VerticesPerPrimitive(submesh.Topology);
    std::vector<std::uint32_t> keptIndices;
    for (std::size_t i = 0; i + verticesPerPrimitive <= submesh.Indices.size(); i += verticesPerPrimitive) {
      const std::span vertices(&submesh.Indices[i], verticesPerPrimitive);
      if (std::ranges::all_of(vertices, [&](auto index) { return isValid(data.Positions.at(index)); }))
        keptIndices.insert(keptIndices.end(), vertices.begin(), vertices.end());
    }
    submesh.Indices = std::move(keptIndices);
    hasPrimitives |= !submesh.Indices.empty();
  }
  if (!hasPrimitives) return false;
  const Vector3 validPosition = *std::ranges::find_if(data.Positions, isValid);
  for (Vector3& position : data.Positions)
    if (!isValid(position)) position = validPosition;
  return true;
}

MeshPtr FinishMesh(MeshData data) {
  const std::size_t count = data.Positions.size();
  for (const Submesh& submesh : data.Submeshes)
    for (const std::uint32_t index : submesh.Indices)
      if (index >= count) throw std::runtime_error("A triangle of the model refers to a vertex that does not exist.");
  if (!RemoveOutliers(data)) throw std::runtime_error("All vertices of the model are invalid or too far away.");
  CompleteNormals(data);

  std::vector<std::uint32_t> triangles;
  for (const Submesh& submesh : data.Submeshes)
    if (submesh.Topology == MeshTopology::Triangles)
      triangles.insert(triangles.end(), submesh.Indices.begin(), submesh.Indices.end());
  data.Uv0.resize(count, Vector4(0));
  const auto markers = BarycentricCoordinatesBakery::GenerateBarycentricMass(count, triangles);
  for (std::size_t i = 0; i < count; ++i)
    data.Uv0[i] = BarycentricCoordinatesBakery::BakeBarycentricToUV(data.Uv0[i], markers[i]);
  for (const Submesh& submesh : data.Submeshes)  // the wireframe shows lines like the edges of triangles
    if (submesh.Topology == MeshTopology::Lines)
      for (const std::uint32_t index : submesh.Indices) data.Uv0[index].z = 1;
  return std::make_shared<Mesh>(std::move(data));
}

}  // namespace plom
