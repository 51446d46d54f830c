/*
 * Keeps altitudes fixed while the surface changes: each update looks up the surface's height
 * relative to the root, adds the stored altitude and writes the result as y. Init must come before
 * the first frame, which sets the heights for the first time. If the surface can change,
 * FollowSurface also enters the component in a registry on the root, and the destructor takes it
 * out. Heights found once are kept for when a later lookup finds nothing.
 */
#include "OnSurface.h"

#include "LogManager.h"
#include "SceneExtensions.h"
#include "SurfaceFollowerRegistry.h"
#include "Text.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

// Returns the distance from a point to a line segment, both seen from above.
float HorizontalDistance(const Vector3& point, const Vector3& from, const Vector3& to) {
  // Projects the point onto the segment and clamps the ratio to its ends. For the point (1, 2) and
  // a segment from (0, 0) to (4, 0), the ratio is 4 / 16 = 0.25 and the distance 2. A segment
  // without length counts as its start.
  const Vector2 toStart(from.x - point.x, from.z - point.z), segment(to.x - from.x, to.z - from.z);
  const float squaredLength = glm::dot(segment, segment);
  return glm::length(toStart +
                     segment *
                         (squaredLength > 0 ? std::clamp(-glm::dot(toStart, segment) / squaredLength, 0.0f, 1.0f) : 0));
}

}  // namespace

std::optional<float> HeightReference::SurfaceHeightAt(const Vector3& worldPoint) const {
  const auto surfacePoint = Surface->FindSurfacePoint(worldPoint);
  if (!surfacePoint) return std::nullopt;
  return surfacePoint->y - Root->Position().y;
}

void SurfaceFollower::FollowSurface(const HeightReference& heightReference) {
  ThrowIfEmpty(heightReference.Root, "root");
  ThrowIfEmpty(heightReference.Surface, "surfacePointDetector");
  _heightReference = heightReference;
  if (!heightReference.SurfaceChanged) return;
  _followerRegistry = &_heightReference.Root->GetOrAdd<SurfaceFollowerRegistry>();
  // The destructor finds the entry by this one index, so a component may be registered only once.
  _indexInRegistry = _followerRegistry->Add(*this, *heightReference.SurfaceChanged);
}

SurfaceFollower::~SurfaceFollower() {
  if (_followerRegistry) _followerRegistry->Remove(_indexInRegistry);
}

void SurfaceFollower::OnFirstFrame() {
  if (!_heightReference.Surface)
    throw std::logic_error("Start method called prior to initialization " + Object().Name());
  UpdateHeight();
  if (_followerRegistry) _followerRegistry->CacheBounds(_indexInRegistry);
}

void SurfaceFollower::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  // The registration is not copied: with the same index, the destructor of the copy would remove
  // the original's entry.
  static_cast<SurfaceFollower&>(copy)._heightReference = _heightReference;
}

void OnSurfaceObject::Init(double altitude, const HeightReference& heightReference) {
  FollowSurface(heightReference);
  _initialAltitude = static_cast<float>(altitude);
  SurfaceLevel = heightReference.DefaultSurfaceHeight;
}

bool OnSurfaceObject::IsWithinDistance(float metres, const Vector3& worldPoint) const {
  const Vector3 position = Object().Position();
  return HorizontalDistance(worldPoint, position, position) < metres;
}

void OnSurfaceObject::CopyTo(Component& copy, const CopyMap& map) const {
  SurfaceFollower::CopyTo(copy, map);
  auto& followerCopy = static_cast<OnSurfaceObject&>(copy);
  followerCopy.SurfaceLevel = SurfaceLevel;
  followerCopy._initialAltitude = _initialAltitude;
}

void OnSurfaceObject::UpdateHeight() {
  // Keeps the last known height where no surface is found. With an altitude of 2 and a level of 5,
  // y then stays 7.
  SurfaceLevel = GetHeightReference().SurfaceHeightAt(Object().Position()).value_or(SurfaceLevel);
  SetYPosition(Object(), _initialAltitude + SurfaceLevel, true);
  UpdateHeightEvent.Invoke();
}

void OnSurfaceLine::Init(VertexRenderer& renderer, std::vector<float> initialAltitudes,
                         const HeightReference& heightReference) {
  // Checked before registration, so that a mismatch leaves no entry behind. UpdateHeight uses the
  // index of a vertex for both arrays, so the renderer must keep its number of vertices.
  if (initialAltitudes.size() != renderer.Vertices().size())
    throw std::invalid_argument("Size of initial altitudes array does not match actual number of vertices");
  FollowSurface(heightReference);
  _renderer = &renderer;
  _initialAltitudes = std::move(initialAltitudes);
  _surfaceLevels.resize(_initialAltitudes.size());
}

bool OnSurfaceLine::IsWithinDistance(float metres, const Vector3& worldPoint) const {
  if (!_renderer) return false;
  const std::vector<Vector3>& vertices = _renderer->Vertices();
  const Vector3 localPoint = Object().ToLocal(worldPoint);
  for (std::size_t i = 1; i < vertices.size(); ++i)
    if (HorizontalDistance(localPoint, vertices[i - 1], vertices[i]) < metres) return true;
  return false;
}

void OnSurfaceLine::CopyTo(Component& copy, const CopyMap& map) const {
  SurfaceFollower::CopyTo(copy, map);
  auto& followerCopy = static_cast<OnSurfaceLine&>(copy);
  // With the original's renderer, the copy would move the original's line.
  followerCopy._renderer = map.Find(_renderer);
  followerCopy._initialAltitudes = _initialAltitudes;
  followerCopy._surfaceLevels = _surfaceLevels;
}

std::optional<float> OnSurfaceLine::FindSurfaceHeight(std::size_t vertex) const {
  constexpr int MAX_ATTEMPTS = 10;
  constexpr float STEP_ALONG_SEGMENT = 0.01f;  // as a ratio of the segment's length
  const std::vector<Vector3>& vertices = _renderer->Vertices();
  const Vector3 vertexPosition = Object().ToWorld(vertices[vertex]);
  if (const auto height = GetHeightReference().SurfaceHeightAt(vertexPosition)) return height;
  // The next vertex, or the previous one at the end of the line: of 3 vertices, 0, 1 and 2 look
  // towards 1, 2 and 1. A lone vertex gets itself.
  const std::size_t neighbourIndex = vertex + 1 < vertices.size() ? vertex + 1 : std::max<std::size_t>(vertex, 1) - 1;
  const Vector3 neighbourPosition = Object().ToWorld(vertices[neighbourIndex]);
  // The vertex may lie just outside the surface's edge. On a segment of 20 m, this tries points
  // from 0.2 m to 2 m away.
  for (int i = 1; i <= MAX_ATTEMPTS; ++i)
    if (const auto height = GetHeightReference().SurfaceHeightAt(
            glm::mix(vertexPosition, neighbourPosition, STEP_ALONG_SEGMENT * static_cast<float>(i))))
      return height;
  return std::nullopt;
}

void OnSurfaceLine::UpdateHeight() {
  if (!_renderer) return;  // the renderer was destroyed in this frame
  std::vector<Vector3> vertices = _renderer->Vertices();
  for (std::size_t i = 0; i < vertices.size(); ++i)
    if (const auto height = FindSurfaceHeight(i)) _surfaceLevels[i] = height;

  // If the surface height at a vertex is unknown, uses that of the previous vertex. At the start of the line, uses the
  // first known height.
  const auto firstKnownHeight =
      std::find_if(_surfaceLevels.begin(), _surfaceLevels.end(), [](const auto& height) { return height.has_value(); });
  float surfaceHeight =
      firstKnownHeight == _surfaceLevels.end() ? GetHeightReference().DefaultSurfaceHeight : **firstKnownHeight;
  for (std::size_t i = 0; i < vertices.size(); ++i) {
    // Levels of (none, 3, none, 5) give 3, 3, 3 and 5. The borrowed heights are not stored in
    // _surfaceLevels, so a later update does not mistake them for known ones.
    surfaceHeight = _surfaceLevels[i].value_or(surfaceHeight);
    vertices[i].y = _initialAltitudes[i] + surfaceHeight;
  }
  // Logs an error if the surface is unknown and never changes. Other surfaces, such as terrain, may load later.
  const bool canSurfaceChange = GetHeightReference().SurfaceChanged != nullptr;
  if (firstKnownHeight == _surfaceLevels.end() && !canSurfaceChange && !vertices.empty()) {
    static const LogPtr log = LogManager::GetLogger<OnSurfaceLine>();
    const Vector3 lineStart = Object().ToWorld(vertices.front());
    log->LogErrorFormat("Acceptable surface point wasn`t founded for {0} position",
                        Format("({0}, {1}, {2})", lineStart.x, lineStart.y, lineStart.z));
  }
  if (vertices != _renderer->Vertices()) {  // rebuilds the mesh only if a height has changed
    _renderer->SetVertices(std::move(vertices));
    _renderer->Rebuild();
  }
  // Sent even if no height has changed.
  UpdateHeightEvent.Invoke();
}

}  // namespace plom
