#include "DrawList.h"

#include "ActiveList.h"
#include "GraphicsDevice.h"
#include "ShaderLibrary.h"

namespace plom {
namespace {

constexpr int LAST_OPAQUE_QUEUE = 2500;

// The six sides of what the camera sees, pointing inwards.
std::array<Vector4, 6> SidesOf(const Matrix4& viewProjection) {
  const Matrix4 rows = glm::transpose(viewProjection);
  return {rows[3] + rows[0], rows[3] - rows[0], rows[3] + rows[1], rows[3] - rows[1], rows[3] + rows[2], rows[3] - rows[2]};
}

bool IsInView(const std::array<Vector4, 6>& sides, const Bounds& bounds) {
  for (const Vector4& side : sides) {
    const Vector3 farthest(side.x > 0 ? bounds.Maximum.x : bounds.Minimum.x, side.y > 0 ? bounds.Maximum.y : bounds.Minimum.y,
                           side.z > 0 ? bounds.Maximum.z : bounds.Minimum.z);
    if (glm::dot(Vector3(side), farthest) + side.w < 0) return false;
  }
  return true;
}

}  // namespace

DrawList::DrawList(const Camera& camera, std::uint64_t frame)
    : _camera(camera), _position(camera.Object().Position()), _forward(camera.Object().Forward()), _frame(frame) {
  const auto sides = SidesOf(camera.ProjectionMatrix() * camera.ViewMatrix());
  for (const Renderer* renderer : ActiveList<Renderer>::All()) {
    const bool isOnLayer = camera.LayerMask >> renderer->Object().Layer() & 1;
    if (!isOnLayer || !IsInView(sides, renderer->CachedBounds())) continue;
    renderer->_drawnInFrame = frame;
    ++_objects;
    renderer->AddTo(*this);
  }
}

void DrawList::Add(const Renderer& renderer, Mesh& mesh, const Matrix4& place, const Vector4& tint) {
  const auto& materials = renderer.SharedMaterials();
  if (materials.empty()) return;
  const float distance = glm::dot(renderer.CachedBounds().Centre() - _position, _forward);
  const bool isMirrored = glm::determinant(glm::mat3(place)) < 0;
  const auto submeshes = static_cast<std::uint32_t>(mesh.Data().Submeshes.size());
  for (std::uint32_t i = 0; i < submeshes; ++i) {
    const Material* material = materials[std::min<std::size_t>(i, materials.size() - 1)].get();
    if (!material || mesh.Data().Submeshes[i].Indices.empty()) continue;
    const int queue = material->RenderQueue();
    const std::size_t key = GraphicsDevice::KeyOf(*material) ^ (reinterpret_cast<std::size_t>(&mesh) * 31 + i * 7 + isMirrored);
    const Colour colour = material->MainColour();
    _items.push_back({material, &mesh, i, queue, DescribeShader(material->Shader()).Blend.value_or(queue > LAST_OPAQUE_QUEUE),
                      isMirrored, key, distance, place, tint * Vector4(colour.R, colour.G, colour.B, colour.A)});
  }
}

void DrawList::AddOwned(const Renderer& renderer, MeshData data) {
  if (data.Positions.empty()) return;
  _owned.push_back(std::make_shared<Mesh>(std::move(data)));
  Add(renderer, *_owned.back(), Matrix4(1));
}

const std::vector<DrawItem>& DrawList::Sorted() {
  std::stable_sort(_items.begin(), _items.end(), [](const DrawItem& a, const DrawItem& b) {
    if (a.Queue != b.Queue) return a.Queue < b.Queue;
    if (a.IsBlended && b.IsBlended) return a.Distance > b.Distance;
    return a.Key < b.Key;
  });
  return _items;
}

}  // namespace plom
