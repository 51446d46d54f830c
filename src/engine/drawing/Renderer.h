// What makes an object visible.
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

  // The renderer's own material; the first access makes a private copy of the shared one, or a standard one.
  Material& OwnMaterial(std::size_t index = 0);
  std::vector<MaterialPtr> OwnMaterials();
  // The one it shares with others.
  const MaterialPtr& SharedMaterial(std::size_t index = 0) const;
  const std::vector<MaterialPtr>& SharedMaterials() const { return _materials; }
  void SetSharedMaterial(MaterialPtr material) { SetSharedMaterials({std::move(material)}); }
  void SetSharedMaterials(std::vector<MaterialPtr> materials);

  // The box around all that it draws if its object had that place; with plain fields only that in the world is asked.
  virtual Bounds BoundsAt(const Matrix4& place) const = 0;
  Bounds WorldBounds() const { return BoundsAt(Object().LocalToWorld()); }
  bool IsVisible() const;  // in view of any camera, whether frames are drawn or not

  // Hands what it draws to a camera's list; called only while it is in view.
  virtual void AddTo(DrawList& list) const = 0;
  // The bounds, computed again only after a change.
  const Bounds& CachedBounds() const;

  void OnEnabled() override;
  void OnDisabled() override;
  void OnBoundsChanged() override;

  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  // Differs after each change of the shape. Whoever overrides it calls BoundsChanged then.
  virtual std::uint32_t ShapeVersion() const { return _shapeVersion; }
  void ShapeChanged();
  // Whether the shape is made of plain fields, which change unseen: it is measured for each camera and frame.
  virtual bool HasUntrackedFields() const { return false; }

 private:
  friend class RendererList;
  friend class MeshBatch;
  void LeaveGroup() const;
  static constexpr std::size_t NOWHERE = SIZE_MAX;
  std::size_t _place = NOWHERE;       // in the row of renderers
  class MeshBatch* _group = nullptr;  // that draws it among others
  std::uint32_t _shapeVersion = 1;
  std::vector<MaterialPtr> _materials;
  std::vector<bool> _owned;
  mutable std::uint64_t _boundsPlacement = 0;
  mutable std::uint32_t _boundsShape = 0;
  mutable Bounds _bounds;
};

// Draws a mesh, one material for each submesh; the last one serves the rest.
class MeshRenderer : public Renderer {
 public:
  const MeshPtr& SharedMesh() const { return _mesh; }
  void SetSharedMesh(MeshPtr mesh);
  // This renderer's own mesh; the first access copies a shared one.
  Mesh& OwnMesh();

  Bounds BoundsAt(const Matrix4& place) const override;
  void AddTo(DrawList& list) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  std::uint32_t ShapeVersion() const override { return _mesh ? _mesh->Version() : 0; }

 private:
  MeshPtr _mesh;
  bool _ownsMesh = false;
};

// A band of constant width in metres that faces the camera or lies in the object's plane.
class LineRenderer : public Renderer {
 public:
  LineRenderer();
  std::vector<Vector3> Points;
  bool UseWorldSpace = true;
  bool Loop = false;
  float StartWidth = 0.1f;
  float EndWidth = 0.1f;
  Colour StartColour = WHITE;
  Colour EndColour = WHITE;
  enum class Alignment { FacesCamera, ObjectPlane } Align = Alignment::FacesCamera;
  enum class TextureMode { Stretch, Tile } TextureFit = TextureMode::Stretch;  // Tile: as long as the band is wide

  Bounds BoundsAt(const Matrix4& place) const override;
  void AddTo(DrawList& list) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  bool HasUntrackedFields() const override { return true; }

 private:
  mutable ThickLine _drawnBand;
  mutable MeshPtr _drawnMesh;  // of that band
};

// A sprite standing in the object's xy plane.
class SpriteRenderer : public Renderer {
 public:
  SpriteRenderer();
  TexturePtr Sprite;
  Colour Tint = WHITE;
  float PixelsPerMetre = 100;
  bool FlipX = false;

  Bounds BoundsAt(const Matrix4& place) const override;
  void AddTo(DrawList& list) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  bool HasUntrackedFields() const override { return true; }
};

}  // namespace plom
