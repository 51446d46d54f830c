#include "MeshBatch.h"

#include <unordered_map>

#include "Clock.h"
#include "DrawList.h"
#include "GpuMesh.h"
#include "MeshPart.h"
#include "RendererList.h"

namespace plom {
namespace {

constexpr const char* JOINING_TIMER = "Join";
constexpr double REST_SECONDS = 1;
constexpr std::size_t LARGEST_PIECE = 65536;  // corners, which short indices can count
constexpr std::size_t LARGEST_PART = LARGEST_PIECE / 8;

// Whose call counts among so many others.
bool IsWorthJoining(const MeshRenderer& renderer) {
  const MeshPtr& mesh = renderer.SharedMesh();
  return mesh && !mesh->Data().Positions.empty() && mesh->Data().Positions.size() <= LARGEST_PART &&
         std::ranges::all_of(mesh->Data().Submeshes,
                             [](const Submesh& part) { return part.Topology == MeshTopology::Triangles; });
}

Matrix4 PlaceBelow(const SceneObject& top, const SceneObject& object) {
  Matrix4 place(1);
  for (const SceneObject* step = &object; step != &top; step = step->Parent()) place = step->LocalMatrix() * place;
  return place;
}

}  // namespace

void MeshBatch::MergeWhenStable() {
  StartTimer(JOINING_TIMER, REST_SECONDS, [this] { Join(); });
}

void MeshBatch::OnEnabled() {
  Renderer::OnEnabled();
  MergeWhenStable();
}

void MeshBatch::OnDisabled() {
  Release();
  Renderer::OnDisabled();
}

std::vector<MeshBatch::Part> MeshBatch::FindParts() const {
  constexpr int MANY = 8;
  std::vector<Part> parts;
  std::unordered_map<const Mesh*, int> uses;
  for (MeshRenderer* renderer : Object().GetAllInChildren<MeshRenderer>())
    if (renderer->IsActiveAndEnabled() && IsWorthJoining(*renderer) &&
        DrawList::CanBeOpaque(renderer->SharedMaterials(), *renderer->SharedMesh()))
      parts.push_back(
          {renderer, renderer->SharedMesh(), PlaceBelow(Object(), renderer->Object()), renderer->SharedMaterials()});
  for (const Part& part : parts) ++uses[part.Shape.get()];
  std::erase_if(parts, [&](const Part& part) { return uses[part.Shape.get()] > MANY; });  // in one call as they are
  return parts;
}

void MeshBatch::Join() {
  static double lastBuilt = -1;
  if (!IsActiveAndEnabled()) return;  // its return begins anew
  Release();
  std::vector<Part> parts = FindParts();
  if (parts != _parts) {
    const double now = CurrentClock().FrameSeconds();
    if (std::exchange(lastBuilt, now) == now) return StartTimer(JOINING_TIMER, 0, [this] { Join(); });  // one a frame
    _parts = std::move(parts);
    Build();
  }
  _isJoined = true;
  for (const Part& part : _parts) {
    RendererList::OfScene().Remove(*part.Drawn);
    part.Drawn->_group = this;
  }
}

void MeshBatch::Build() {
  std::vector<MaterialPtr> looks;
  const auto numberOf = [&](const MaterialPtr& look) {
    const auto known = std::ranges::find(looks, look);
    const auto number = static_cast<std::size_t>(known - looks.begin());
    if (known == looks.end()) looks.push_back(look);
    return number;
  };
  _pieces.clear();
  std::vector<MeshPart> joined;
  std::size_t first = 0, corners = 0;
  const auto finish = [&](std::size_t end) {
    if (joined.empty()) return;
    const auto mesh = std::make_shared<Mesh>(MergeMeshes(joined));
    mesh->KeepOnlyOnGpu();
    _pieces.push_back({mesh, std::exchange(first, end), end});
    joined.clear();
    corners = 0;
  };
  for (std::size_t i = 0; i < _parts.size(); ++i) {
    const Part& part = _parts[i];
    const std::size_t count = part.Shape->Data().Positions.size();
    if (corners + count > LARGEST_PIECE) finish(i);
    MeshPart& added = joined.emplace_back(part.Shape->Data(), part.Place);
    for (std::size_t submesh = 0; submesh < part.Shape->Data().Submeshes.size(); ++submesh)
      added.Submeshes.push_back(numberOf(part.Looks[std::min(submesh, part.Looks.size() - 1)]));
    corners += count;
  }
  finish(_parts.size());
  SetSharedMaterials(looks);
  ShapeChanged();
}

void MeshBatch::Release() {
  if (!std::exchange(_isJoined, false)) return;
  for (const Part& part : _parts) {
    if (!part.Drawn || part.Drawn->_group != this) continue;
    part.Drawn->_group = nullptr;
    RendererList::OfScene().Add(*part.Drawn);
  }
}

void MeshBatch::PartChanged() {
  Release();
  MergeWhenStable();
}

Bounds MeshBatch::BoundsAt(const Matrix4& place) const {
  if (_pieces.empty()) return Bounds().Transformed(place);
  Bounds whole = _pieces.front().Shape->LocalBounds();
  for (const Piece& piece : _pieces) whole.Include(piece.Shape->LocalBounds());
  return whole.Transformed(place);
}

void MeshBatch::AddTo(DrawList& list) const {
  if (!_isJoined) return;
  for (const Piece& piece : _pieces) {
    if (list.IsDrawnOpaque(SharedMaterials(), *piece.Shape) && GpuMesh::CanDraw(*piece.Shape))
      list.Add(*this, *piece.Shape, Object().LocalToWorld());
    else
      for (std::size_t i = piece.FirstPart; i < piece.EndPart; ++i)
        if (_parts[i].Drawn) _parts[i].Drawn->AddTo(list);
  }
}

}  // namespace plom
