// Components that draw an object: as a mesh, a line or a sprite.
#pragma once

#include <vector>

#include "Component.h"
#include "Material.h"
#include "Mesh.h"
#include "SceneObject.h"
#include "ThickLine.h"

namespace plom {

class DrawList;

class Renderer : public Component {
 public:
  Renderer();
  ~Renderer() override;

  // The renderer's own material. The first call copies the shared material, or creates a standard one if there is none.
  Material& OwnMaterial(std::size_t index = 0);
  std::vector<MaterialPtr> OwnMaterials();
  // The material that is drawn, and may be shared with other renderers. Null if there is none.
  const MaterialPtr& SharedMaterial(std::size_t index = 0) const;
  const std::vector<MaterialPtr>& SharedMaterials() const { return _materials; }
  void SetSharedMaterial(MaterialPtr material) { SetSharedMaterials({std::move(material)}); }
  void SetSharedMaterials(std::vector<MaterialPtr> materials);

  // Returns the bounding box of everything that the renderer draws, transformed by `localToFrame`. If
  // HasPublicShapeFields() returns true, this matrix is always the object's LocalToWorld().
  virtual Bounds TransformedBounds(const Matrix4& localToFrame) const = 0;
  Bounds WorldBounds() const { return TransformedBounds(Object().LocalToWorld()); }
  bool IsVisible() const;  // true if the renderer is in a camera's view, even if no frames are drawn

  // Adds everything that the renderer draws to a camera's list. Called only for cameras that may see the renderer.
  virtual void AddToDrawList(DrawList& list) const = 0;
  // The same as WorldBounds(), but computed only if something may have changed.
  const Bounds& CachedBounds() const;

  void OnEnabled() override;
  void OnDisabled() override;
  void OnBoundsChanged() override;

  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  // Returns a number that changes with the renderer's shape. Classes that override this function must call
  // NotifyBoundsChanged() after each change of shape. Only Mesh::SetData() of a watched mesh needs no such call.
  virtual std::uint32_t ShapeVersion() const { return _shapeVersion; }
  void MarkShapeChanged();
  // Returns true if the shape depends on public fields. Their changes are not noticed, so the bounds are computed again
  // for each camera and frame.
  virtual bool HasPublicShapeFields() const { return false; }

 private:
  friend class RendererList;
  friend class MeshBatch;
  void UnmergeBatch() const;
  static constexpr std::size_t NOT_IN_LIST = SIZE_MAX;
  std::size_t _listIndex = NOT_IN_LIST;  // the index in RendererList
  class MeshBatch* _batch = nullptr;     // draws this renderer's mesh together with others; may be null
  std::uint32_t _shapeVersion = 1;
  std::vector<MaterialPtr> _materials;
  std::vector<bool> _isMaterialOwned;
  mutable std::uint64_t _boundsPlacementVersion = 0;
  mutable std::uint32_t _boundsShapeVersion = 0;
  mutable Bounds _bounds;
};

// Draws a mesh with one material for each submesh. If there are fewer materials, the last one is used for the rest.
class MeshRenderer : public Renderer {
 public:
  const MeshPtr& SharedMesh() const { return _mesh; }
  void SetSharedMesh(MeshPtr mesh);
  // The renderer's own mesh. The first call copies the shared mesh.
  Mesh& OwnMesh();

  Bounds TransformedBounds(const Matrix4& localToFrame) const override;
  void AddToDrawList(DrawList& list) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  std::uint32_t ShapeVersion() const override { return _mesh ? _mesh->Version() : 0; }

 private:
  MeshPtr _mesh;
  bool _ownsMesh = false;
};

// Draws a line whose width is in metres. The line faces the camera or lies in the object's xy plane.
class LineRenderer : public Renderer {
 public:
  LineRenderer();
  std::vector<Vector3> Points;
  bool UseWorldSpace = true;
  bool IsClosed = false;
  float StartWidth = 0.1f;
  float EndWidth = 0.1f;
  Colour StartColour = WHITE;
  Colour EndColour = WHITE;
  enum class Alignment { FacesCamera, ObjectPlane } Align = Alignment::FacesCamera;
  enum class TextureMode { Stretch, Tile } TextureFit = TextureMode::Stretch;  // Tile: repeats after each StartWidth

  Bounds TransformedBounds(const Matrix4& localToFrame) const override;
  void AddToDrawList(DrawList& list) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  bool HasPublicShapeFields() const override { return true; }

 private:
  mutable ThickLine _drawnLine;
  mutable MeshPtr _drawnMesh;  // built from _drawnLine
};

// Draws a picture in the object's xy plane.
class SpriteRenderer : public Renderer {
 public:
  SpriteRenderer();
  TexturePtr Sprite;
  Colour Tint = WHITE;
  float PixelsPerMetre = 100;
  bool FlipX = false;

  Bounds TransformedBounds(const Matrix4& localToFrame) const override;
  void AddToDrawList(DrawList& list) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  bool HasPublicShapeFields() const override { return true; }
};

}  // namespace plom
