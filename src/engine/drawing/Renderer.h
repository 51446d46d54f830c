// What makes an object visible.
#pragma once

#include <vector>

#include "Component.h"
#include "Material.h"
#include "Mesh.h"
#include "SceneObject.h"

namespace plom {

class Renderer : public Component {
 public:
  Renderer();
  ~Renderer() override;

  // The renderer's own material; the first access makes a private copy.
  Material& OwnMaterial(std::size_t index = 0);
  std::vector<MaterialPtr> OwnMaterials();
  // The one it shares with others.
  const MaterialPtr& SharedMaterial(std::size_t index = 0) const;
  const std::vector<MaterialPtr>& SharedMaterials() const { return _materials; }
  void SetSharedMaterial(MaterialPtr material) { SetSharedMaterials({std::move(material)}); }
  void SetSharedMaterials(std::vector<MaterialPtr> materials);

  virtual Bounds WorldBounds() const = 0;
  bool IsVisible() const;  // drawn by any camera in the last drawn frame

  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  std::vector<MaterialPtr> _materials;
  std::vector<bool> _owned;
};

// Draws a mesh, one material for each submesh; the last one serves the rest.
class MeshRenderer : public Renderer {
 public:
  const MeshPtr& SharedMesh() const { return _mesh; }
  void SetSharedMesh(MeshPtr mesh);
  // This renderer's own mesh; the first access copies a shared one.
  Mesh& OwnMesh();

  Bounds WorldBounds() const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  MeshPtr _mesh;
  bool _ownsMesh = false;
};

// A band of constant width in metres that faces the camera or lies in the object's plane.
class LineRenderer : public Renderer {
 public:
  std::vector<Vector3> Points;
  bool UseWorldSpace = true;
  bool Loop = false;
  float StartWidth = 0.1f;
  float EndWidth = 0.1f;
  Colour StartColour = WHITE;
  Colour EndColour = WHITE;
  enum class Alignment { FacesCamera, ObjectPlane } Align = Alignment::FacesCamera;
  enum class TextureMode { Stretch, Tile } TextureFit = TextureMode::Stretch;

  Bounds WorldBounds() const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;
};

// A sprite standing in the object's xy plane.
class SpriteRenderer : public Renderer {
 public:
  TexturePtr Sprite;
  Colour Tint = WHITE;
  float PixelsPerMetre = 100;
  bool FlipX = false;

  Bounds WorldBounds() const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;
};

}  // namespace plom
