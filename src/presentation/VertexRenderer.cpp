/*
 * Turns lists of vertices into meshes. Rebuild() only sets a flag and enables the component;
 * OnEndOfFrame() then asks the derived class for a mesh maker and runs it at once or, for many
 * vertices, as a job. While a job is running, the component stays enabled to wait for its result.
 * Show() hands the finished mesh to the MeshRenderer. The mesh makers capture copies of vertices
 * and settings, so later changes to the component don't affect a running job.
 */
#include "VertexRenderer.h"

#include <numbers>

#include "BarycentricCoordinatesBakery.h"
#include "EarClipper.h"
#include "LineUtility.h"
#include "MeshPart.h"
#include "MeshTree.h"
#include "ProceduralMeshUtils.h"
#include "Rays.h"

namespace plom {
namespace {

using namespace ProceduralMeshUtils;

constexpr float MAX_FLAT_HEIGHT = 0.01f;  // metres; lower lines are drawn flat

// Parallel vectors have no usable cross product. For opposite ones, any perpendicular axis will do
// for the half turn; for equal directions the result is the identity.
Quaternion ShortestRotation(const Vector3& from, const Vector3& to) {
  const Vector3 axis = glm::cross(from, to);
  if (glm::dot(axis, axis) > 0) return AngleAxis(AngleBetween(from, to), axis);
  return glm::dot(from, to) < 0 ? AngleAxis(180, LookRotation(from) * UP) : Quaternion(1, 0, 0, 0);
}

// Adds a ring of vertices round a point on the axis of a tube. ratioAlongTube is their texture coordinate, from 0 to 1.
// With a negative radius, the first vertex is on the opposite side.
void AddRing(MeshData& mesh, const Vector3& centre, const Quaternion& rotation, float radius, int vertexCount,
             float ratioAlongTube) {
  for (int vertex = 0; vertex < vertexCount; ++vertex) {
    // The ratio never reaches 1, as the first vertex isn't repeated. Four vertices get 0, 0.25,
    // 0.5 and 0.75.
    const float ratioAroundTube = static_cast<float>(vertex) / static_cast<float>(vertexCount);
    const float angle = ratioAroundTube * 2 * std::numbers::pi_v<float>;
    mesh.Positions.push_back(centre + rotation * (Vector3(std::cos(angle), std::sin(angle), 0) * radius));
    mesh.Uv0.emplace_back(ratioAroundTube, ratioAlongTube, 0, 0);
  }
}

// Connects the rings to a tube. Seen along the tube, the vertices of a ring are counter-clockwise.
void ConnectRings(MeshData& mesh, int verticesPerRing) {
  const auto vertexCount = static_cast<std::uint32_t>(verticesPerRing);
  for (std::uint32_t ring = 1; ring * vertexCount < mesh.Positions.size(); ++ring)
    for (std::uint32_t vertex = 0; vertex < vertexCount; ++vertex) {
      // The remainder joins the last side to the first vertex. With four vertices per ring, vertex
      // 3 of the first pair of rings gives the triangles 3, 0, 7 and 7, 0, 4.
      const std::uint32_t nextVertex = (vertex + 1) % vertexCount, previousRing = (ring - 1) * vertexCount,
                          currentRing = ring * vertexCount;
      mesh.Indices().insert(mesh.Indices().end(),
                            {previousRing + vertex, previousRing + nextVertex, currentRing + vertex,  //
                             currentRing + vertex, previousRing + nextVertex, currentRing + nextVertex});
    }
  mesh.RecalculateNormals();
}

// Heights are not compared, so a ring also counts as closed if its last vertex is above or below
// the first.
void RemoveClosingVertex(std::vector<Vector3>& ring) {
  if (ring.size() > 1 && ring.front().x == ring.back().x && ring.front().z == ring.back().z) ring.pop_back();
}

}  // namespace

void VertexRenderer::OnCreated() {
  Object().GetOrAdd<MeshRenderer>();
  Object().GetOrAdd<MeshCollider>();
}

void VertexRenderer::SetVertices(std::vector<Vector3> vertices) {
  _vertices = std::move(vertices);
  // IsBuilt() is also false if the last build gave no mesh, so a line that had too few vertices is
  // built as soon as it gets new ones.
  if (!IsBuilt()) Rebuild();
}

void VertexRenderer::Rebuild() {
  _needsRebuild = true;
  SetEnabled(true);
}

void VertexRenderer::OnEndOfFrame() {
  if (_meshJob && !_meshJob->IsDone()) return;
  SetEnabled(false);  // OnEndOfFrame() is only called while the component is enabled
  if (Object().IsBeingDestroyed()) return;
  // The finished mesh is shown even if Rebuild() was called in the meantime. The flag is still set
  // in this case, so the code below starts the next build with the current vertices.
  if (_meshJob) Show(std::exchange(_meshJob, nullptr)->Result());
  if (!std::exchange(_needsRebuild, false)) return;
  if (_vertices.size() < 2) {
    Show(nullptr);
  } else if (_vertices.size() <= MaxVerticesPerFrame()) {
    Show(std::make_shared<Mesh>(CreateMeshMaker()()));
  } else {
    // The tree is created within the job too, which keeps this work out of the frame.
    _meshJob =
        RunJob([createMesh = CreateMeshMaker()]() -> MeshPtr { return MeshTree::CreateMeshWithTree(createMesh()); });
    SetEnabled(true);
  }
}

void VertexRenderer::Show(MeshPtr mesh) {
  // This must be read before the mesh is moved away in the next line.
  _hasMesh = mesh != nullptr;
  Object().Get<MeshRenderer>()->SetSharedMesh(std::move(mesh));
  if (_hasMesh) OnMeshBuilt();
}

void VertexRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& other = static_cast<VertexRenderer&>(copy);
  other._vertices = _vertices;
  other._hasMesh = _hasMesh;
  // The job is not copied, so the copy has to create the mesh itself if one is still in progress.
  other._needsRebuild = _needsRebuild || _meshJob;
}

// Finds the nearest point of each segment and keeps the best one. There must be at least one
// vertex. Comparisons use positions whose height is set to zero if isFromAbove is true, whereas
// the result is interpolated between the real ends and so keeps its height.
Vector3 AbstractLineRenderer::FindLineTopNear(const Vector3& point, bool isFromAbove) const {
  const Vector3 comparedAxes(1, isFromAbove ? 0 : 1, 1), localPoint = Object().ToLocal(point) * comparedAxes;
  // If isFromAbove is true, all points of the line within the pipe's radius count as equally near. The highest of them
  // is used, for example where the pipe rises to a house.
  const float equalDistanceRadius = isFromAbove ? TopHeightAboveLine() : 0;
  const auto distanceTo = [&](const Vector3& position) {
    return std::max(glm::distance(position * comparedAxes, localPoint), equalDistanceRadius);
  };
  Vector3 nearestPoint = Vertices().front();
  for (std::size_t i = 1; i < Vertices().size(); ++i) {
    const Vector3 &start = Vertices()[i - 1], &end = Vertices()[i], segment = (end - start) * comparedAxes;
    const float squaredLength = glm::dot(segment, segment);
    const float ratioOfHigherEnd = end.y > start.y ? 1 : 0;
    // Seen from above, a vertical segment has no length, and its higher end is used. From (0, 0,
    // 0) to (0, 3, 0), the ratio is 1 and the height 3.
    const float ratioAlongSegment =
        squaredLength > 0 ? std::clamp(glm::dot(localPoint - start * comparedAxes, segment) / squaredLength, 0.0f, 1.0f)
                          : ratioOfHigherEnd;
    const Vector3 nearestOnSegment = glm::mix(start, end, ratioAlongSegment);
    const float segmentDistance = distanceTo(nearestOnSegment), minDistance = distanceTo(nearestPoint);
    // Comparing for equality works because the maximum in distanceTo() returns exactly the same
    // radius. With a radius of 0.5 m, distances of 0.2 m and 0.4 m both become 0.5 m, and the
    // height decides.
    if (segmentDistance < minDistance || (segmentDistance == minDistance && nearestOnSegment.y > nearestPoint.y))
      nearestPoint = nearestOnSegment;
  }
  return Object().ToWorld(nearestPoint) + UP * TopHeightAboveLine();
}

void PlainLineRenderer::Init(float extrude, float radius) {
  _extrude = extrude;
  _radius = radius;
}

VertexRenderer::MeshMaker PlainLineRenderer::CreateMeshMaker() {
  return [line = Vertices(), radius = _radius, extrude = _extrude] {
    const NodePairs edges = EdgesOfRoundedLine(line, radius);
    // The small height is not applied here, so both faces are at the height of the line.
    if (std::abs(extrude) <= MAX_FLAT_HEIGHT)
      return MergeMeshes({ProcessLineMesh(edges, false), ProcessLineMesh(edges, true)});

    NodePairs lowerEdges = edges, upperEdges = edges;
    // The lower edges must stay below the upper ones. With -0.5, the lower ones sink by half a
    // metre and the upper ones remain on the line.
    for (Vector3& vertex : extrude < 0 ? lowerEdges : upperEdges) vertex.y += extrude;
    const NodePairs lowerOutline = GetVerticesAlongContourLine(lowerEdges),
                    upperOutline = GetVerticesAlongContourLine(upperEdges);
    NodePairs sideWallNodes;
    // One step more than there are nodes repeats the first pair, which closes the wall. An outline
    // of 4 nodes gives 5 pairs.
    for (std::size_t i = 0; i <= lowerOutline.size(); ++i)
      sideWallNodes.insert(sideWallNodes.end(),
                           {lowerOutline[i % lowerOutline.size()], upperOutline[i % upperOutline.size()]});
    return MergeMeshes(
        {ProcessLineMesh(lowerEdges, false), ProcessLineMesh(upperEdges, true), ProcessLineMesh(sideWallNodes, true)});
  };
}

void PlainLineRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  VertexRenderer::CopyTo(copy, map);
  static_cast<PlainLineRenderer&>(copy).Init(_extrude, _radius);
}

VertexRenderer::MeshMaker TubeRenderer::CreateMeshMaker() {
  return [line = Vertices(), radius = Radius, sides = CrossSegments] {
    // Without duplicates no segment has zero length, so each has a direction for its rings.
    const Polyline centreLine = SimplifyPolyline(WithoutDuplicatePoints(line), SIMPLIFY_TOLERANCE);
    const auto pointCount = static_cast<float>(centreLine.size());
    MeshData mesh;
    Vector3 previousSegment = FORWARD;
    Quaternion rotation{1, 0, 0, 0};
    // Each segment has its own ring at both ends, because with a common ring the pipe would be narrower at a bend.
    for (std::size_t i = 1; i < centreLine.size(); ++i) {
      const Vector3 segment = centreLine[i] - centreLine[i - 1];
      // Each turn is added to the rotation so far, so the rings don't twist against each other at
      // a bend and the sides of the pipe stay straight.
      rotation = ShortestRotation(previousSegment, segment) * rotation;
      previousSegment = segment;
      // Three points give four rings, at the points 0, 1, 1 and 2. ConnectRings() also joins the
      // two rings at point 1, which closes the gap at the bend.
      for (const std::size_t endIndex : {i - 1, i})
        AddRing(mesh, centreLine[endIndex], rotation, radius, sides, static_cast<float>(endIndex) / pointCount);
    }
    ConnectRings(mesh, sides);
    return mesh;
  };
}

void TubeRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  VertexRenderer::CopyTo(copy, map);
  auto& other = static_cast<TubeRenderer&>(copy);
  other.Radius = Radius;
  other.CrossSegments = CrossSegments;
}

void SmoothTubeRenderer::SetVertices(std::vector<Vector3> vertices) {
  // Vertices() thus returns the shortened line. If all points are equal, one is left and there is
  // no mesh.
  VertexRenderer::SetVertices(WithoutDuplicatePoints(std::move(vertices)));
}

VertexRenderer::MeshMaker SmoothTubeRenderer::CreateMeshMaker() {
  return [line = Vertices(), radius = Radius] {
    constexpr int CROSS_SEGMENTS = 3;
    const std::vector<LineNode> nodes = NodesOfRoundedLine(line, radius);
    MeshData mesh;
    for (std::size_t i = 0; i < nodes.size(); ++i)
      AddRing(mesh, nodes[i].Position, nodes[i].Rotation, -radius, CROSS_SEGMENTS,
              static_cast<float>(i) / static_cast<float>(line.size()));
    ConnectRings(mesh, CROSS_SEGMENTS);
    return mesh;
  };
}

void SmoothTubeRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  VertexRenderer::CopyTo(copy, map);
  static_cast<SmoothTubeRenderer&>(copy).Radius = Radius;
}

void AreaRenderer::Init(float extrude, bool barycentricDataNeeded) {
  _extrude = extrude;
  _barycentricDataNeeded = barycentricDataNeeded;
}

VertexRenderer::MeshMaker AreaRenderer::CreateMeshMaker() {
  return [ring = Vertices(), extrude = _extrude, needsWireframe = _barycentricDataNeeded]() mutable {
    // Changes only the copy in this function, which is why the lambda is mutable. Vertices() still
    // contains the closing vertex.
    RemoveClosingVertex(ring);
    const MeshData smoothShadedMesh = ExtrudedPolygon(ring, extrude);
    MeshData flatShadedMesh;
    // Gives every triangle its own three vertices, so that RecalculateNormals() can't average
    // normals across edges. Two triangles that share a side have 6 vertices instead of 4.
    for (const std::uint32_t index : smoothShadedMesh.Indices()) {
      flatShadedMesh.Indices().push_back(static_cast<std::uint32_t>(flatShadedMesh.Positions.size()));
      flatShadedMesh.Positions.push_back(smoothShadedMesh.Positions[index]);
      flatShadedMesh.Uv0.push_back(smoothShadedMesh.Uv0[index]);
    }
    flatShadedMesh.RecalculateNormals();
    if (needsWireframe) BarycentricCoordinatesBakery::BakeBarycentricCoordinates(flatShadedMesh);
    return flatShadedMesh;
  };
}

void AreaRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  VertexRenderer::CopyTo(copy, map);
  static_cast<AreaRenderer&>(copy).Init(_extrude, _barycentricDataNeeded);
}

}  // namespace plom
