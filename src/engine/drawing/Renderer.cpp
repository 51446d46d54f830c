/*
 * Keeps the materials, meshes and bounds of drawable components, and hands their geometry to a
 * camera's DrawList. Changes that could make a merged batch outdated first dissolve it, then mark
 * the entry in RendererList as stale or replace the material. Bounds are cached by version
 * numbers, except for lines and sprites, whose public fields can change unnoticed. Materials and
 * meshes are shared until a caller asks for an own one, which is then copied once.
 */
#include "Renderer.h"

#include "ActiveList.h"
#include "Camera.h"
#include "DrawList.h"
#include "MeshBatch.h"
#include "RendererList.h"

namespace plom {

Renderer::Renderer() = default;
Renderer::~Renderer() = default;

void Renderer::OnEnabled() { RendererList::OfScene().Add(*this); }
// Remove() ignores a renderer that is not in the list, so this also works for one without an
// entry.
void Renderer::OnDisabled() {
  UnmergeBatch();
  RendererList::OfScene().Remove(*this);
}
void Renderer::OnBoundsChanged() {
  UnmergeBatch();
  RendererList::OfScene().MarkBoundsStale(*this);
}
void Renderer::UnmergeBatch() const {
  if (_batch) _batch->UnmergeTemporarily();
}

void Renderer::MarkShapeChanged() {
  ++_shapeVersion;
  NotifyBoundsChanged();
}

// An empty list first gets one null slot, so index 0 always works. For an index beyond the list,
// at() throws before the unchecked access to _isMaterialOwned, which has the same length as
// _materials.
Material& Renderer::OwnMaterial(std::size_t index) {
  if (_materials.empty()) SetSharedMaterial(nullptr);
  MaterialPtr& material = _materials.at(index);
  if (!_isMaterialOwned[index]) {
    UnmergeBatch();
    material = material ? std::make_shared<Material>(*material) : std::make_shared<Material>();
    _isMaterialOwned[index] = true;
  }
  return *material;
}

// Without materials this returns an empty list, whereas OwnMaterial() would create one.
std::vector<MaterialPtr> Renderer::OwnMaterials() {
  for (std::size_t i = 0; i < _materials.size(); ++i) OwnMaterial(i);
  return _materials;
}

const MaterialPtr& Renderer::SharedMaterial(std::size_t index) const {
  static const MaterialPtr NO_MATERIAL;
  return index < _materials.size() ? _materials[index] : NO_MATERIAL;
}

// The new materials count as shared, even those that this renderer owned before, so the next
// OwnMaterial() copies them again.
void Renderer::SetSharedMaterials(std::vector<MaterialPtr> materials) {
  UnmergeBatch();
  _materials = std::move(materials);
  _isMaterialOwned.assign(_materials.size(), false);
}

bool Renderer::IsVisible() const {
  if (!IsActiveAndEnabled()) return false;
  const auto& cameras = ActiveList<Camera>::All();
  return std::any_of(cameras.begin(), cameras.end(), [this](const Camera* camera) {
    // Bit n of the mask stands for layer n: a mask of 8 shows layer 3, because 8 >> 3 & 1 is 1.
    return (camera->LayerMask >> Object().Layer() & 1) && camera->Sees(CachedBounds());
  });
}

// The box is computed again if the object's placement or the shape has a new version. Public
// fields have no version, so renderers with such fields never use the cached box.
const Bounds& Renderer::CachedBounds() const {
  const std::uint64_t placementVersion = Object().PlacementVersion();
  const std::uint32_t shapeVersion = ShapeVersion();
  if (_boundsPlacementVersion != placementVersion || _boundsShapeVersion != shapeVersion || HasPublicShapeFields()) {
    _bounds = WorldBounds();
    _boundsPlacementVersion = placementVersion;
    _boundsShapeVersion = shapeVersion;
  }
  return _bounds;
}

void Renderer::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& rendererCopy = static_cast<Renderer&>(copy);
  rendererCopy.SetSharedMaterials(_materials);
  // Copies the materials that only the original uses. The copy shares all other materials with the original.
  for (std::size_t i = 0; i < _materials.size(); ++i)
    if (_isMaterialOwned[i]) rendererCopy.OwnMaterial(i);
}

void MeshRenderer::SetSharedMesh(MeshPtr mesh) {
  _mesh = std::move(mesh);
  _ownsMesh = false;
  // Without this, a later SetData() on the mesh would not raise the count by which RendererList
  // notices outdated bounds.
  if (_mesh) _mesh->WatchForChanges();
  NotifyBoundsChanged();
}

// Later calls return the same mesh until SetSharedMesh() replaces it. Without a shared mesh, the
// own one starts empty.
Mesh& MeshRenderer::OwnMesh() {
  if (!_ownsMesh) {
    _mesh = std::make_shared<Mesh>(_mesh ? _mesh->Data() : MeshData());
    _ownsMesh = true;
    _mesh->WatchForChanges();
    NotifyBoundsChanged();
  }
  return *_mesh;
}

Bounds MeshRenderer::TransformedBounds(const Matrix4& localToFrame) const {
  return (_mesh ? _mesh->LocalBounds() : Bounds()).Transformed(localToFrame);
}

void MeshRenderer::AddToDrawList(DrawList& list) const {
  if (_mesh) list.Add(*this, *_mesh, Object().LocalToWorld());
}

void MeshRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  Renderer::CopyTo(copy, map);
  auto& rendererCopy = static_cast<MeshRenderer&>(copy);
  rendererCopy.SetSharedMesh(_mesh);
  // The copy shares the mesh at first. OwnMesh() then duplicates the data, so that changes to one
  // object do not show in the other.
  if (_ownsMesh) rendererCopy.OwnMesh();
}

LineRenderer::LineRenderer() { SetSharedMaterial(std::make_shared<Material>("VertexColour")); }

Bounds LineRenderer::TransformedBounds(const Matrix4& localToFrame) const {
  if (Points.empty()) return Bounds().Transformed(localToFrame);
  const auto toWorld = [&](const Vector3& point) {
    return UseWorldSpace ? point : Vector3(localToFrame * Vector4(point, 1));
  };
  Bounds bounds{toWorld(Points.front()), toWorld(Points.front())};
  for (const Vector3& point : Points) bounds.Include(toWorld(point));
  // For widths 0.1 and 0.3 the margin is 0.45, which is 3 times the larger half width of 0.15.
  const Vector3 margin(std::max(StartWidth, EndWidth) * 1.5f);  // a mitre reaches up to 3 half widths
  return {bounds.Minimum - margin, bounds.Maximum + margin};
}

void LineRenderer::AddToDrawList(DrawList& list) const {
  ThickLine line{Points,
                 IsClosed,
                 StartWidth,
                 EndWidth,
                 StartColour,
                 EndColour,
                 TextureFit == TextureMode::Tile,
                 Align == Alignment::FacesCamera,
                 {}};
  // The points are converted to world space here because the mesh is drawn with the identity
  // matrix below.
  if (!UseWorldSpace)
    for (Vector3& point : line.Points) point = Object().ToWorld(point);
  line.CameraOrNormal = line.FacesCamera ? list.CameraPosition() : -Object().Forward();
  if (!_drawnMesh) _drawnMesh = std::make_shared<Mesh>(MeshData());
  // The comparison includes the camera position if the line faces the camera, so the mesh is
  // rebuilt when the camera moves, but not for an unchanged line in the object's plane.
  if (line != _drawnLine) {
    _drawnMesh->SetData(line.Build());
    _drawnLine = std::move(line);
  }
  list.Add(*this, *_drawnMesh, Matrix4(1));
}

// The drawn line and mesh are left out, so that the copy builds its own. With a common mesh, each
// renderer would overwrite the other's line.
void LineRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  Renderer::CopyTo(copy, map);
  auto& lineCopy = static_cast<LineRenderer&>(copy);
  lineCopy.Points = Points;
  lineCopy.UseWorldSpace = UseWorldSpace;
  lineCopy.IsClosed = IsClosed;
  lineCopy.StartWidth = StartWidth;
  lineCopy.EndWidth = EndWidth;
  lineCopy.StartColour = StartColour;
  lineCopy.EndColour = EndColour;
  lineCopy.Align = Align;
  lineCopy.TextureFit = TextureFit;
}

SpriteRenderer::SpriteRenderer() { SetSharedMaterial(std::make_shared<Material>("Sprite")); }

Bounds SpriteRenderer::TransformedBounds(const Matrix4& localToFrame) const {
  // A picture of 200 x 100 pixels at 100 pixels per metre measures 2 x 1 metres. FlipX does not
  // matter here, as the box is centred on the object.
  const Vector2 size = Sprite ? Vector2(Sprite->Width(), Sprite->Height()) / PixelsPerMetre : Vector2(0);
  return Bounds::FromCentre(Vector3(0), Vector3(size, 0)).Transformed(localToFrame);
}

void SpriteRenderer::AddToDrawList(DrawList& list) const {
  if (!Sprite) return;
  const Vector2 size = Vector2(Sprite->Width(), Sprite->Height()) / PixelsPerMetre;
  const Matrix4 localToWorld =
      Object().LocalToWorld() * Matrix4(Vector4(FlipX ? -size.x : size.x, 0, 0, 0), Vector4(0, size.y, 0, 0),
                                        Vector4(0, 0, 1, 0), Vector4(0, 0, 0, 1));
  list.Add(*this, *QuadMesh(), localToWorld, {Tint.R, Tint.G, Tint.B, Tint.A}, Sprite.get());
}

void SpriteRenderer::CopyTo(Component& copy, const CopyMap& map) const {
  Renderer::CopyTo(copy, map);
  auto& spriteCopy = static_cast<SpriteRenderer&>(copy);
  spriteCopy.Sprite = Sprite;
  spriteCopy.Tint = Tint;
  spriteCopy.PixelsPerMetre = PixelsPerMetre;
  spriteCopy.FlipX = FlipX;
}

}  // namespace plom
