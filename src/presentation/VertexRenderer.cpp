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

constexpr float FLATTEST_EXTRUSION = 0.01f;  // metres; anything lower is drawn flat

Quaternion ShortestRotation(const Vector3& from, const Vector3& to) {
  const Vector3 axis = glm::cross(from, to);
  if (glm::dot(axis, axis) > 0) return AngleAxis(AngleBetween(from, to), axis);
  return glm::dot(from, to) < 0 ? AngleAxis(180, LookRotation(from) * UP) : Quaternion(1, 0, 0, 0);
}

// Corners around a point of a tube, which lies that far along it, from 0 to 1. A negative radius begins opposite.
void AddRing(MeshData& mesh, const Vector3& centre, const Quaternion& rotation, float radius, int corners,
             float along) {
  for (int corner = 0; corner < corners; ++corner) {
    const float around = static_cast<float>(corner) / static_cast<float>(corners);
    const float angle = around * 2 * std::numbers::pi_v<float>;
    mesh.Positions.push_back(centre + rotation * (Vector3(std::cos(angle), std::sin(angle), 0) * radius));
    mesh.Uv0.emplace_back(around, along, 0, 0);
  }
}

// Rings of the same number of corners joined to a tube; the corners run counter-clockwise seen along it.
void JoinRings(MeshData& mesh, int cornersOfRing) {
  const auto corners = static_cast<std::uint32_t>(cornersOfRing);
  for (std::uint32_t ring = 1; ring * corners < mesh.Positions.size(); ++ring)
    for (std::uint32_t corner = 0; corner < corners; ++corner) {
      const std::uint32_t next = (corner + 1) % corners, before = (ring - 1) * corners, now = ring * corners;
      mesh.Indices().insert(mesh.Indices().end(), {before + corner, before + next, now + corner,  //
                                                   now + corner, before + next, now + next});
    }
  mesh.RecalculateNormals();
}

void DropClosingVertex(std::vector<Vector3>& ring) {
  if (ring.size() > 1 && ring.front().x == ring.back().x && ring.front().z == ring.back().z) ring.pop_back();
}

}  // namespace

void VertexRenderer::OnCreated() {
  Object().GetOrAdd<MeshRenderer>();
  Object().GetOrAdd<MeshCollider>();
}

void VertexRenderer::SetVertices(std::vector<Vector3> vertices) {
  _vertices = std::move(vertices);
  if (!IsBuilt()) Rebuild();
}

void VertexRenderer::Rebuild() {
  _isAsked = true;
  SetEnabled(true);
}

void VertexRenderer::OnEndOfFrame() {
  if (_making && !_making->IsDone()) return;
  SetEnabled(false);  // until it is to be built again
  if (Object().IsBeingDestroyed()) return;
  if (_making) Show(std::exchange(_making, nullptr)->Result());
  if (!std::exchange(_isAsked, false)) return;
  if (_vertices.size() < 2) {
    Show(nullptr);
  } else if (_vertices.size() <= MaxVerticesPerFrame()) {
    Show(std::make_shared<Mesh>(PrepareMesh()()));
  } else {
    _making = RunJob([make = PrepareMesh()]() -> MeshPtr { return MeshTree::WithTree(make()); });
    SetEnabled(true);
  }
}

void VertexRenderer::Show(MeshPtr mesh) {
  _isBuilt = mesh != nullptr;
  Object().Get<MeshRenderer>()->SetSharedMesh(std::move(mesh));
  if (_isBuilt) OnBuilt();
}

void VertexRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& other = static_cast<VertexRenderer&>(copy);
  other._vertices = _vertices;
  other._isBuilt = _isBuilt;
  other._isAsked = _isAsked || _making;
}

Vector3 AbstractLineRenderer::TopNear(const Vector3& point, bool isFromAbove) const {
  const Vector3 counted(1, isFromAbove ? 0 : 1, 1), seen = Object().ToLocal(point) * counted;
  // From above, what stands within the pipe's own width is met at its highest, as where it rises to a house.
  const float width = isFromAbove ? TopAboveLine() : 0;
  const auto gapTo = [&](const Vector3& place) { return std::max(glm::distance(place * counted, seen), width); };
  Vector3 nearest = Vertices().front();
  for (std::size_t i = 1; i < Vertices().size(); ++i) {
    const Vector3 &start = Vertices()[i - 1], &end = Vertices()[i], way = (end - start) * counted;
    const float length = glm::dot(way, way);
    const float upright = end.y > start.y ? 1 : 0;
    const float share = length > 0 ? std::clamp(glm::dot(seen - start * counted, way) / length, 0.0f, 1.0f) : upright;
    const Vector3 place = glm::mix(start, end, share);
    const float gap = gapTo(place), least = gapTo(nearest);
    if (gap < least || (gap == least && place.y > nearest.y)) nearest = place;
  }
  return Object().ToWorld(nearest) + UP * TopAboveLine();
}

void PlainLineRenderer::Init(float extrude, float radius) {
  _extrude = extrude;
  _radius = radius;
}

VertexRenderer::MeshMaker PlainLineRenderer::PrepareMesh() {
  return [line = Vertices(), radius = _radius, extrude = _extrude] {
    const NodePairs nodes = NodesOfLine(line, radius);
    if (std::abs(extrude) <= FLATTEST_EXTRUSION)
      return MergeMeshes({ProcessLineMesh(nodes, false), ProcessLineMesh(nodes, true)});

    NodePairs lower = nodes, upper = nodes;
    for (Vector3& node : extrude < 0 ? lower : upper) node.y += extrude;
    const NodePairs below = GetVerticesAlongContourLine(lower), above = GetVerticesAlongContourLine(upper);
    NodePairs wall;
    for (std::size_t i = 0; i <= below.size(); ++i)
      wall.insert(wall.end(), {below[i % below.size()], above[i % above.size()]});
    return MergeMeshes({ProcessLineMesh(lower, false), ProcessLineMesh(upper, true), ProcessLineMesh(wall, true)});
  };
}

void PlainLineRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  VertexRenderer::CopyTo(copy, map);
  static_cast<PlainLineRenderer&>(copy).Init(_extrude, _radius);
}

VertexRenderer::MeshMaker TubeRenderer::PrepareMesh() {
  return [line = Vertices(), radius = Radius, sides = CrossSegments] {
    const Polyline points = SimplifyPolyline(WithoutDuplicates(line), SIMPLIFY_TOLERANCE);
    const auto count = static_cast<float>(points.size());
    MeshData mesh;
    Vector3 way = FORWARD;
    Quaternion rotation{1, 0, 0, 0};
    // Each stretch has a ring at both of its ends, or it would narrow towards a bend.
    for (std::size_t i = 1; i < points.size(); ++i) {
      const Vector3 next = points[i] - points[i - 1];
      rotation = ShortestRotation(way, next) * rotation;
      way = next;
      for (const std::size_t end : {i - 1, i})
        AddRing(mesh, points[end], rotation, radius, sides, static_cast<float>(end) / count);
    }
    JoinRings(mesh, sides);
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
  VertexRenderer::SetVertices(WithoutDuplicates(std::move(vertices)));
}

VertexRenderer::MeshMaker SmoothTubeRenderer::PrepareMesh() {
  return [line = Vertices(), radius = Radius] {
    constexpr int CROSS_SEGMENTS = 3;
    const std::vector<LineNode> nodes = RoundedLine(line, radius);
    MeshData mesh;
    for (std::size_t i = 0; i < nodes.size(); ++i)
      AddRing(mesh, nodes[i].Position, nodes[i].Rotation, -radius, CROSS_SEGMENTS,
              static_cast<float>(i) / static_cast<float>(line.size()));
    JoinRings(mesh, CROSS_SEGMENTS);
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

VertexRenderer::MeshMaker AreaRenderer::PrepareMesh() {
  return [ring = Vertices(), extrude = _extrude, isForWires = _barycentricDataNeeded]() mutable {
    DropClosingVertex(ring);
    const MeshData smooth = ExtrudedPolygon(ring, extrude);
    MeshData flat;
    for (const std::uint32_t index : smooth.Indices()) {
      flat.Indices().push_back(static_cast<std::uint32_t>(flat.Positions.size()));
      flat.Positions.push_back(smooth.Positions[index]);
      flat.Uv0.push_back(smooth.Uv0[index]);
    }
    flat.RecalculateNormals();
    if (isForWires) BarycentricCoordinatesBakery::BakeBarycentricCoordinates(flat);
    return flat;
  };
}

void AreaRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  VertexRenderer::CopyTo(copy, map);
  static_cast<AreaRenderer&>(copy).Init(_extrude, _barycentricDataNeeded);
}

}  // namespace plom
