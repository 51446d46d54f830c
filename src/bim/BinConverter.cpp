/*
 * Runs the conversion of nodes as jobs, and prepares the mesh data that converters produce.
 * QueueForConversion() appends one job for each chunk, and TryGetResult() takes chunks only from
 * the front, so a slow chunk holds back finished ones behind it. The stop token is checked twice:
 * when a job starts and when its chunk is taken. In CreateCheckedMesh(), each step relies on the
 * one before: indices are checked, then bad primitives removed, then normals and wireframe markers
 * added.
 */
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
void ReplaceMissingNormals(MeshData& meshData) {
  // Also false for NaN, because comparisons with NaN are false.
  const auto isNormalValid = [](const Vector3& normal) { return glm::dot(normal, normal) > 0; };
  if (meshData.Normals.size() == meshData.Positions.size() && std::ranges::all_of(meshData.Normals, isNormalValid))
    return;
  // Puts the stored normals aside, so that calculated ones replace only the invalid ones. If the
  // second of three normals has length 0, the first and third are restored.
  const std::vector<Vector3> storedNormals = std::exchange(meshData.Normals, {});
  meshData.RecalculateNormals();
  for (std::size_t i = 0; i < storedNormals.size(); ++i)
    if (isNormalValid(storedNormals[i])) meshData.Normals[i] = storedNormals[i];
}

// A stopped job still finishes, with an empty chunk, so that it does not block the queue.
// TryGetResult() then discards it.
ConvertedChunk ConvertUnlessStopped(const BaseBinConverter::Conversion& convertChunk, const std::stop_token& stop) {
  return stop.stop_requested() ? ConvertedChunk() : convertChunk();
}

}  // namespace

int BaseBinConverter::QueueForConversion(const BimNodePtr& node, const NodeResources& resources, std::stop_token stop) {
  // Runs on the calling thread before anything is queued. If it throws, the queue is unchanged.
  const std::vector<Conversion> conversions = CreateConversions(*node, resources);
  for (const Conversion& convertChunk : conversions)
    _conversionQueue.push_back(
        {node, stop, RunJob([convertChunk, stop] { return ConvertUnlessStopped(convertChunk, stop); })});
  // Without this check, a node without chunks would mark the last chunk of another node, or access
  // an empty queue.
  if (!conversions.empty()) _conversionQueue.back().IsLastChunk = true;
  return static_cast<int>(conversions.size());
}

std::optional<BaseBinConverter::QueuedChunk> BaseBinConverter::TryGetResult() {
  // Skips stopped chunks until it finds one to return. A chunk whose conversion failed is returned
  // like the others, so the caller must check the job for a failure.
  while (!_conversionQueue.empty() && _conversionQueue.front().ConversionJob->IsDone()) {
    QueuedChunk nextChunk = std::move(_conversionQueue.front());
    _conversionQueue.pop_front();
    if (nextChunk.IsLastChunk) Log().LogTraceFormat("Node {0} removed", nextChunk.Node->CompositeId);
    if (!nextChunk.Stop.stop_requested()) return nextChunk;
    Log().LogTraceFormat("Node {0} canceled and element skipped", nextChunk.Node->CompositeId);
  }
  return std::nullopt;
}

std::vector<const ConvertedChunk*> BaseBinConverter::PeekReadyChunks() const {
  constexpr std::size_t MAX_READY_CHUNKS = 64;
  std::vector<const ConvertedChunk*> readyChunks;
  for (const QueuedChunk& queuedChunk : _conversionQueue) {
    // Stops at the first unfinished job, because TryGetResult() cannot get past it either. Failed
    // chunks are left out and do not count towards the limit. The pointers refer to results inside
    // the jobs, and are valid only while those exist.
    if (readyChunks.size() == MAX_READY_CHUNKS || !queuedChunk.ConversionJob->IsDone()) break;
    if (!queuedChunk.ConversionJob->Failure()) readyChunks.push_back(&queuedChunk.ConversionJob->Result());
  }
  return readyChunks;
}

void VertexBudget::SpendVertices(std::uint64_t vertexCount) {
  // Compares before subtracting, because the unsigned number would wrap around. With 100 vertices
  // left, spending 60 leaves 40; spending another 60 throws and still leaves 40.
  if (vertexCount > _remainingVertices)
    throw std::runtime_error("The model has more vertices than its file can contain.");
  _remainingVertices -= vertexCount;
}

void SplitTransparentTriangles(MeshData& meshData, std::vector<MaterialDescription>& descriptions) {
  const auto isVertexTransparent = [&](std::uint32_t vertex) {
    // Vertices without a stored colour count as opaque.
    return vertex < meshData.Colours.size() && meshData.Colours[vertex].A < 1;
  };
  if (std::ranges::none_of(meshData.Colours, [](const Colour& colour) { return colour.A < 1; })) return;
  descriptions.resize(meshData.Submeshes.size());
  // The count is fixed before the loop, so that the submeshes appended below are not split again.
  for (std::size_t i = 0, count = descriptions.size(); i < count; ++i) {
    if (descriptions[i].IsTransparent || meshData.Submeshes[i].Topology != MeshTopology::Triangles) continue;
    std::vector<std::uint32_t> opaqueIndices, transparentIndices;
    const std::vector<std::uint32_t>& indices = meshData.Submeshes[i].Indices;
    for (std::size_t j = 0; j + 2 < indices.size(); j += 3) {
      auto& targetIndices =
          isVertexTransparent(indices[j]) || isVertexTransparent(indices[j + 1]) || isVertexTransparent(indices[j + 2])
              ? transparentIndices
              : opaqueIndices;
      targetIndices.insert(targetIndices.end(), &indices[j], &indices[j] + 3);
    }
    if (transparentIndices.empty()) continue;
    // If all triangles are transparent, the submesh stays as it is and only its description
    // changes.
    if (opaqueIndices.empty()) {
      descriptions[i].IsTransparent = true;
      continue;
    }
    // If 3 of 10 triangles are transparent, this submesh keeps 7, and a new one at the end gets 3
    // with the same description, but marked as transparent. `indices` must not be used after
    // push_back(), which can move the submeshes.
    meshData.Submeshes[i].Indices = std::move(opaqueIndices);
    meshData.Submeshes.push_back({std::move(transparentIndices)});
    descriptions.push_back(descriptions[i]);
    descriptions.back().IsTransparent = true;
  }
}

bool RemoveInvalidPrimitives(MeshData& meshData) {
  const auto isPositionValid = [](const Vector3& position) {  // also false for NaN
    return std::abs(position.x) <= MAX_COORDINATE && std::abs(position.y) <= MAX_COORDINATE &&
           std::abs(position.z) <= MAX_COORDINATE;
  };
  if (std::ranges::all_of(meshData.Positions, isPositionValid)) return true;
  bool hasPrimitives = false;
  for (Submesh& submesh : meshData.Submeshes) {
    const std::size_t verticesPerPrimitive = VerticesPerPrimitive(submesh.Topology);
    std::vector<std::uint32_t> keptIndices;
    for (std::size_t i = 0; i + verticesPerPrimitive <= submesh.Indices.size(); i += verticesPerPrimitive) {
      const std::span vertexIndices(&submesh.Indices[i], verticesPerPrimitive);
      // One invalid vertex removes the whole primitive. at() throws std::out_of_range for a bad
      // index, so CreateCheckedMesh() checks the indices first.
      if (std::ranges::all_of(vertexIndices, [&](auto index) { return isPositionValid(meshData.Positions.at(index)); }))
        keptIndices.insert(keptIndices.end(), vertexIndices.begin(), vertexIndices.end());
    }
    submesh.Indices = std::move(keptIndices);
    hasPrimitives |= !submesh.Indices.empty();
  }
  if (!hasPrimitives) return false;
  // A primitive was kept, so at least one valid position exists. Invalid vertices are moved there
  // instead of being erased, so that the indices and the other vertex data still match.
  const Vector3 replacementPosition = *std::ranges::find_if(meshData.Positions, isPositionValid);
  for (Vector3& position : meshData.Positions)
    if (!isPositionValid(position)) position = replacementPosition;
  return true;
}

MeshPtr CreateCheckedMesh(MeshData meshData) {
  const std::size_t vertexCount = meshData.Positions.size();
  // Must come first, because the later steps use the indices to access vertices.
  for (const Submesh& submesh : meshData.Submeshes)
    for (const std::uint32_t index : submesh.Indices)
      if (index >= vertexCount)
        throw std::runtime_error("A triangle of the model refers to a vertex that does not exist.");
  if (!RemoveInvalidPrimitives(meshData))
    throw std::runtime_error("All vertices of the model are invalid or too far away.");
  ReplaceMissingNormals(meshData);

  // Lines are left out: their pairs of indices would shift the groups of three that form
  // triangles.
  std::vector<std::uint32_t> triangleIndices;
  for (const Submesh& submesh : meshData.Submeshes)
    if (submesh.Topology == MeshTopology::Triangles)
      triangleIndices.insert(triangleIndices.end(), submesh.Indices.begin(), submesh.Indices.end());
  // Vertices without texture coordinates get zeros, so that each vertex has a place for its
  // marker.
  meshData.Uv0.resize(vertexCount, Vector4(0));
  const auto barycentricMarkers = BarycentricCoordinatesBakery::GenerateBarycentricMass(vertexCount, triangleIndices);
  for (std::size_t i = 0; i < vertexCount; ++i)
    meshData.Uv0[i] = BarycentricCoordinatesBakery::BakeBarycentricToUV(meshData.Uv0[i], barycentricMarkers[i]);
  // Marks lines like the edges of triangles, so that the wireframe shows them.
  for (const Submesh& submesh : meshData.Submeshes)
    if (submesh.Topology == MeshTopology::Lines)
      for (const std::uint32_t index : submesh.Indices) meshData.Uv0[index].z = 1;
  return std::make_shared<Mesh>(std::move(meshData));
}

}  // namespace plom
