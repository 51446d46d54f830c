#include "Renderer.h"

#include "ActiveList.h"
#include "Clock.h"
#include "DrawList.h"

namespace plom {
namespace {

// A band along the points; offset says where its two edges lie at a point, given the direction there.
template <class Offset>
MeshData Band(const LineRenderer& line, const std::vector<Vector3>& points, Offset&& offset) {
  MeshData data;
  const std::size_t count = points.size();
  if (count < 2) return data;
  float length = 0;
  for (std::size_t i = 1; i < count; ++i) length += glm::distance(points[i - 1], points[i]);
  float way = 0;
  for (std::size_t i = 0; i < count; ++i) {
    if (i > 0) way += glm::distance(points[i - 1], points[i]);
    Vector3 direction = points[std::min(i + 1, count - 1)] - points[i > 0 ? i - 1 : 0];
    direction = glm::dot(direction, direction) > 0 ? glm::normalize(direction) : FORWARD;
    const float share = length > 0 ? way / length : 0;
    const float width = glm::mix(line.StartWidth, line.EndWidth, share);
    const Vector3 half = offset(points[i], direction) * width / 2.0f;
    const float u = line.TextureFit == LineRenderer::TextureMode::Tile ? way / std::max(line.StartWidth, 1e-4f) : share;
    for (const float side : {0.0f, 1.0f}) {
      data.Positions.push_back(points[i] + half * (side * 2 - 1));
      data.Uv0.emplace_back(u, side, 0, 0);
      data.Colours.push_back(Mix(line.StartColour, line.EndColour, share));
    }
    if (i == 0) continue;
    const auto a = static_cast<std::uint32_t>(i * 2 - 2);
    for (const std::uint32_t index : {a, a + 1, a + 3, a, a + 3, a + 2}) data.Indices().push_back(index);
  }
  data.RecalculateNormals();
  return data;
}

}  // namespace

Renderer::Renderer() = default;
Renderer::~Renderer() = default;

void Renderer::OnEnabled() { ActiveList<Renderer>::Enter(this); }
void Renderer::OnDisabled() { ActiveList<Renderer>::Leave(this); }

Material& Renderer::OwnMaterial(std::size_t index) {
  MaterialPtr& material = _materials.at(index);
  if (!_owned.at(index)) {
    material = std::make_shared<Material>(*material);
    _owned[index] = true;
  }
  return *material;
}

std::vector<MaterialPtr> Renderer::OwnMaterials() {
  for (std::size_t i = 0; i < _materials.size(); ++i) OwnMaterial(i);
  return _materials;
}

const MaterialPtr& Renderer::SharedMaterial(std::size_t index) const {
  static const MaterialPtr NONE;
  return index < _materials.size() ? _materials[index] : NONE;
}

void Renderer::SetSharedMaterials(std::vector<MaterialPtr> materials) {
  _materials = std::move(materials);
  _owned.assign(_materials.size(), false);
}

bool Renderer::IsVisible() const { return _drawnInFrame != 0 && _drawnInFrame + 1 >= CurrentClock().FrameCount(); }

const Bounds& Renderer::CachedBounds() const {
  const std::uint64_t version = static_cast<std::uint64_t>(Object().PlacementVersion()) << 32 | ShapeVersion();
  if (_boundsVersion != version) {
    _bounds = WorldBounds();
    _boundsVersion = version;
  }
  return _bounds;
}

void Renderer::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& renderer = static_cast<Renderer&>(copy);
  renderer.SetSharedMaterials(_materials);
  // A private material stays private to the original.
  for (std::size_t i = 0; i < _materials.size(); ++i)
    if (_owned[i]) renderer.OwnMaterial(i);
}

void MeshRenderer::SetSharedMesh(MeshPtr mesh) {
  _mesh = std::move(mesh);
  _ownsMesh = false;
  ShapeChanged();
}

Mesh& MeshRenderer::OwnMesh() {
  if (!_ownsMesh) {
    _mesh = std::make_shared<Mesh>(_mesh ? _mesh->Data() : MeshData());
    _ownsMesh = true;
  }
  ShapeChanged();
  return *_mesh;
}

Bounds MeshRenderer::WorldBounds() const {
  return _mesh ? _mesh->LocalBounds().Transformed(Object().LocalToWorld()) : Bounds::FromCentre(Object().Position(), Vector3(0));
}

void MeshRenderer::AddTo(DrawList& list) const {
  if (_mesh) list.Add(*this, *_mesh, Object().LocalToWorld());
}

void MeshRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  Renderer::CopyTo(copy, map);
  auto& renderer = static_cast<MeshRenderer&>(copy);
  renderer.SetSharedMesh(_mesh);
  if (_ownsMesh) renderer.OwnMesh();
}

LineRenderer::LineRenderer() { SetSharedMaterial(std::make_shared<Material>("VertexColour")); }

Bounds LineRenderer::WorldBounds() const {
  const Vector3 place = Object().Position();
  if (Points.empty()) return {place, place};
  const auto toWorld = [this](const Vector3& point) { return UseWorldSpace ? point : Object().ToWorld(point); };
  Bounds bounds{toWorld(Points.front()), toWorld(Points.front())};
  for (const Vector3& point : Points) bounds.Include(toWorld(point));
  const Vector3 margin(std::max(StartWidth, EndWidth) / 2);
  return {bounds.Minimum - margin, bounds.Maximum + margin};
}

void LineRenderer::AddTo(DrawList& list) const {
  std::vector<Vector3> points = Points;
  if (!UseWorldSpace)
    for (Vector3& point : points) point = Object().ToWorld(point);
  if (Loop && !points.empty()) points.push_back(points.front());
  const Vector3 eye = list.Eye().Object().Position();
  const Vector3 normal = -Object().Forward();
  list.AddOwned(*this, Band(*this, points, [&](const Vector3& point, const Vector3& direction) {
    const Vector3 facing = Align == Alignment::FacesCamera ? eye - point : normal;
    const Vector3 across = glm::cross(direction, facing);
    return glm::dot(across, across) > 0 ? glm::normalize(across) : RIGHT;
  }));
}

void LineRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  Renderer::CopyTo(copy, map);
  auto& line = static_cast<LineRenderer&>(copy);
  line.Points = Points;
  line.UseWorldSpace = UseWorldSpace;
  line.Loop = Loop;
  line.StartWidth = StartWidth;
  line.EndWidth = EndWidth;
  line.StartColour = StartColour;
  line.EndColour = EndColour;
  line.Align = Align;
  line.TextureFit = TextureFit;
}

SpriteRenderer::SpriteRenderer() { SetSharedMaterial(std::make_shared<Material>("Sprite")); }

Bounds SpriteRenderer::WorldBounds() const {
  const Vector2 size = Sprite ? Vector2(Sprite->Width(), Sprite->Height()) / PixelsPerMetre : Vector2(0);
  return Bounds::FromCentre(Vector3(0), Vector3(size, 0)).Transformed(Object().LocalToWorld());
}

void SpriteRenderer::AddTo(DrawList& list) const {
  if (!Sprite) return;
  const Vector2 size = Vector2(Sprite->Width(), Sprite->Height()) / PixelsPerMetre;
  if (SharedMaterial()->MainTexture() != Sprite) const_cast<SpriteRenderer*>(this)->OwnMaterial().SetMainTexture(Sprite);
  const Matrix4 place = Object().LocalToWorld() * Matrix4(Vector4(FlipX ? -size.x : size.x, 0, 0, 0), Vector4(0, size.y, 0, 0),
                                                          Vector4(0, 0, 1, 0), Vector4(0, 0, 0, 1));
  list.Add(*this, *QuadMesh(), place, {Tint.R, Tint.G, Tint.B, Tint.A});
}

void SpriteRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  Renderer::CopyTo(copy, map);
  auto& sprite = static_cast<SpriteRenderer&>(copy);
  sprite.Sprite = Sprite;
  sprite.Tint = Tint;
  sprite.PixelsPerMetre = PixelsPerMetre;
  sprite.FlipX = FlipX;
}

}  // namespace plom
