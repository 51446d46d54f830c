#include "OnSurface.h"

#include "Clock.h"
#include "ExpectGiven.h"
#include "LogManager.h"
#include "SceneExtensions.h"
#include "Text.h"

namespace plom {
namespace {

void Check(const HeightFrame& frame) {
  ExpectGiven(frame.Root, "root");
  ExpectGiven(frame.Surface, "surfacePointDetector");
}

void CheckInitialised(const HeightFrame& frame, const SceneObject& object) {
  if (!frame.Surface) throw std::logic_error("Start method called prior to initialization " + object.Name());
}

// Whether this frame has time for so many more vertices.
bool TakeTime(std::size_t vertices) {
  constexpr std::size_t VERTICES_A_FRAME = 12000;
  static double frame = -1;
  static std::size_t taken = 0;
  const double now = CurrentClock().FrameSeconds();
  if (std::exchange(frame, now) != now) taken = 0;
  if (taken >= VERTICES_A_FRAME) return false;
  taken += vertices;
  return true;
}

}  // namespace

std::optional<float> HeightFrame::LevelAt(const Vector3& worldPoint) const {
  const auto surface = Surface->FindSurfacePoint(worldPoint);
  if (!surface) return std::nullopt;
  return surface->y - Root->Position().y;
}

void OnSurfaceObject::Init(double altitude, const HeightFrame& frame) {
  Check(frame);
  _initialAltitude = static_cast<float>(altitude);
  _frame = frame;
  SurfaceLevel = frame.LevelWithoutSurface;
  if (!frame.SurfaceChanged) return;
  frame.SurfaceChanged->AddListener(this, [this] {
    constexpr std::size_t VERTICES_OF_SAME_COST = 3;
    TakeTime(VERTICES_OF_SAME_COST);  // it moves at once, and lines have less time left
    UpdateHeight();
  });
}

void OnSurfaceObject::OnFirstFrame() {
  CheckInitialised(_frame, Object());
  UpdateHeight();
}

void OnSurfaceObject::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& other = static_cast<OnSurfaceObject&>(copy);
  other.SurfaceLevel = SurfaceLevel;
  other._initialAltitude = _initialAltitude;
  other._frame = _frame;
}

void OnSurfaceObject::UpdateHeight() {
  SurfaceLevel = _frame.LevelAt(Object().Position()).value_or(SurfaceLevel);
  SetYPosition(Object(), _initialAltitude + SurfaceLevel, true);
  UpdateHeightEvent.Invoke();
}

void OnSurfaceLine::Init(VertexRenderer& renderer, std::vector<float> initialAltitudes, const HeightFrame& frame) {
  Check(frame);
  if (initialAltitudes.size() != renderer.Vertices().size())
    throw std::invalid_argument("Size of initial altitudes array does not match actual number of vertices");
  _renderer = &renderer;
  _initialAltitudes = std::move(initialAltitudes);
  _surfaceLevels.resize(_initialAltitudes.size());
  _frame = frame;
  if (frame.SurfaceChanged) frame.SurfaceChanged->AddListener(this, &OnSurfaceLine::FollowSurface);
}

void OnSurfaceLine::OnFirstFrame() {
  CheckInitialised(_frame, Object());
  UpdateHeight();
}

void OnSurfaceLine::OnEveryFrame() {
  if (_isBehind) FollowSurface();
  SetEnabled(_isBehind);
}

void OnSurfaceLine::FollowSurface() {
  _isBehind = !TakeTime(_initialAltitudes.size());
  _isBehind ? SetEnabled(true) : UpdateHeight();
}

void OnSurfaceLine::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& other = static_cast<OnSurfaceLine&>(copy);
  other.SetEnabled(true);
  other._renderer = map.Find(_renderer);
  other._initialAltitudes = _initialAltitudes;
  other._surfaceLevels = _surfaceLevels;
  other._frame = _frame;
}

std::optional<float> OnSurfaceLine::FindLevel(std::size_t vertex) const {
  constexpr int TRIES = 10;
  constexpr float STEP = 0.01f;  // of the way to the neighbour
  const std::vector<Vector3>& vertices = _renderer->Vertices();
  const Vector3 place = Object().ToWorld(vertices[vertex]);
  if (const auto level = _frame.LevelAt(place)) return level;
  const std::size_t neighbour = vertex + 1 < vertices.size() ? vertex + 1 : std::max<std::size_t>(vertex, 1) - 1;
  const Vector3 towards = Object().ToWorld(vertices[neighbour]);
  for (int i = 1; i <= TRIES; ++i)
    if (const auto level = _frame.LevelAt(glm::mix(place, towards, STEP * static_cast<float>(i)))) return level;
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
  float last = known == _surfaceLevels.end() ? _frame.LevelWithoutSurface : **known;
  for (std::size_t i = 0; i < vertices.size(); ++i) {
    last = _surfaceLevels[i].value_or(last);
    vertices[i].y = _initialAltitudes[i] + last;
  }
  const bool mayStillCome = _frame.SurfaceChanged != nullptr;  // with the next tile of the terrain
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
