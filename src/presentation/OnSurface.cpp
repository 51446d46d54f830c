#include "OnSurface.h"

#include "LogManager.h"
#include "SceneExtensions.h"
#include "SurfaceFollowerRegistry.h"
#include "Text.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

// From a point to a stretch of a line, both seen from above.
float HorizontalDistance(const Vector3& point, const Vector3& from, const Vector3& to) {
  const Vector2 start(from.x - point.x, from.z - point.z), way(to.x - from.x, to.z - from.z);
  const float length = glm::dot(way, way);
  return glm::length(start + way * (length > 0 ? std::clamp(-glm::dot(start, way) / length, 0.0f, 1.0f) : 0));
}

}  // namespace

std::optional<float> HeightReference::SurfaceHeightAt(const Vector3& worldPoint) const {
  const auto surface = Surface->FindSurfacePoint(worldPoint);
  if (!surface) return std::nullopt;
  return surface->y - Root->Position().y;
}

void SurfaceFollower::Follow(const HeightReference& frame) {
  ThrowIfEmpty(frame.Root, "root");
  ThrowIfEmpty(frame.Surface, "surfacePointDetector");
  _frame = frame;
  if (!frame.SurfaceChanged) return;
  _row = &_frame.Root->GetOrAdd<SurfaceFollowerRegistry>();
  _number = _row->Add(*this, *frame.SurfaceChanged);
}

SurfaceFollower::~SurfaceFollower() {
  if (_row) _row->Remove(_number);
}

void SurfaceFollower::OnFirstFrame() {
  if (!_frame.Surface) throw std::logic_error("Start method called prior to initialization " + Object().Name());
  UpdateHeight();
  if (_row) _row->CachePosition(_number);
}

void SurfaceFollower::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<SurfaceFollower&>(copy)._frame = _frame;
}

void OnSurfaceObject::Init(double altitude, const HeightReference& frame) {
  Follow(frame);
  _initialAltitude = static_cast<float>(altitude);
  SurfaceLevel = frame.HeightWithoutSurface;
}

bool OnSurfaceObject::IsWithin(float metres, const Vector3& worldPoint) const {
  const Vector3 place = Object().Position();
  return HorizontalDistance(worldPoint, place, place) < metres;
}

void OnSurfaceObject::CopyTo(Component& copy, const CopyMap& map) const {
  SurfaceFollower::CopyTo(copy, map);
  auto& other = static_cast<OnSurfaceObject&>(copy);
  other.SurfaceLevel = SurfaceLevel;
  other._initialAltitude = _initialAltitude;
}

void OnSurfaceObject::UpdateHeight() {
  SurfaceLevel = Frame().SurfaceHeightAt(Object().Position()).value_or(SurfaceLevel);
  SetYPosition(Object(), _initialAltitude + SurfaceLevel, true);
  UpdateHeightEvent.Invoke();
}

void OnSurfaceLine::Init(VertexRenderer& renderer, std::vector<float> initialAltitudes, const HeightReference& frame) {
  if (initialAltitudes.size() != renderer.Vertices().size())
    throw std::invalid_argument("Size of initial altitudes array does not match actual number of vertices");
  Follow(frame);
  _renderer = &renderer;
  _initialAltitudes = std::move(initialAltitudes);
  _surfaceLevels.resize(_initialAltitudes.size());
}

bool OnSurfaceLine::IsWithin(float metres, const Vector3& worldPoint) const {
  if (!_renderer) return false;
  const std::vector<Vector3>& line = _renderer->Vertices();
  const Vector3 point = Object().ToLocal(worldPoint);
  for (std::size_t i = 1; i < line.size(); ++i)
    if (HorizontalDistance(point, line[i - 1], line[i]) < metres) return true;
  return false;
}

void OnSurfaceLine::CopyTo(Component& copy, const CopyMap& map) const {
  SurfaceFollower::CopyTo(copy, map);
  auto& other = static_cast<OnSurfaceLine&>(copy);
  other._renderer = map.Find(_renderer);
  other._initialAltitudes = _initialAltitudes;
  other._surfaceLevels = _surfaceLevels;
}

std::optional<float> OnSurfaceLine::FindLevel(std::size_t vertex) const {
  constexpr int TRIES = 10;
  constexpr float STEP = 0.01f;  // of the way to the neighbour
  const std::vector<Vector3>& vertices = _renderer->Vertices();
  const Vector3 place = Object().ToWorld(vertices[vertex]);
  if (const auto level = Frame().SurfaceHeightAt(place)) return level;
  const std::size_t neighbour = vertex + 1 < vertices.size() ? vertex + 1 : std::max<std::size_t>(vertex, 1) - 1;
  const Vector3 towards = Object().ToWorld(vertices[neighbour]);
  for (int i = 1; i <= TRIES; ++i)
    if (const auto level = Frame().SurfaceHeightAt(glm::mix(place, towards, STEP * static_cast<float>(i))))
      return level;
  return std::nullopt;
}

void OnSurfaceLine::UpdateHeight() {
  if (!_renderer) return;  // destroyed in this frame
  std::vector<Vector3> vertices = _renderer->Vertices();
  for (std::size_t i = 0; i < vertices.size(); ++i)
    if (const auto level = FindLevel(i)) _surfaceLevels[i] = level;

  // What has never had a surface lies level with the vertex before it, or with the first that has one.
  const auto known =
      std::find_if(_surfaceLevels.begin(), _surfaceLevels.end(), [](const auto& level) { return level.has_value(); });
  float last = known == _surfaceLevels.end() ? Frame().HeightWithoutSurface : **known;
  for (std::size_t i = 0; i < vertices.size(); ++i) {
    last = _surfaceLevels[i].value_or(last);
    vertices[i].y = _initialAltitudes[i] + last;
  }
  const bool mayStillCome = Frame().SurfaceChanged != nullptr;  // with the next tile of the terrain
  if (known == _surfaceLevels.end() && !mayStillCome && !vertices.empty()) {
    static const LogPtr log = LogManager::GetLogger<OnSurfaceLine>();
    const Vector3 start = Object().ToWorld(vertices.front());
    log->LogErrorFormat("Acceptable surface point wasn`t founded for {0} position",
                        Format("({0}, {1}, {2})", start.x, start.y, start.z));
  }
  if (vertices != _renderer->Vertices()) {  // most lines lie where nothing has changed
    _renderer->SetVertices(std::move(vertices));
    _renderer->Rebuild();
  }
  UpdateHeightEvent.Invoke();
}

}  // namespace plom
