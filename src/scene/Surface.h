// One square tile of terrain, with its object in the centre. Its drawn mesh has fewer vertices than its height data.
#pragma once

#include "Component.h"
#include "ISurface.h"
#include "Material.h"

namespace plom {

// Returns a grey material with white lines. It is invisible until its colour is set, and is drawn before all
// underground objects.
MaterialPtr CreateGroundMaterial();

// All tiles share these materials, so that a change affects all of them.
struct SurfaceMaterials {
  MaterialPtr Default = CreateGroundMaterial();
  MaterialPtr RadiusClipping = std::make_shared<Material>("Custom/Radius Clipping");
};

class Surface : public Component, public ISurface {
 public:
  static constexpr int SIZE_LOW_POLY_GRID = 9;  // vertices on each side of the drawn mesh

  void Initialize(float sideMetres, SurfaceMaterials materials, int meshGridSize = SIZE_LOW_POLY_GRID);
  // Sets the heights in metres above the object. Row 0 is in the north, column 0 in the west.
  void SetHeights(std::vector<float> heights, int gridSize);

  void ElevateMesh() override;
  void FlattenMesh() override;
  std::optional<Vector3> FindSurfacePoint(const Vector3& worldPoint) const override;
  Vector3 GetSurfacePoint(const Vector3& worldPoint) const override;
  // Returns the height of the ground above the object in metres, or nullopt outside the tile. A flat mesh does not
  // change this height.
  std::optional<float> FindReliefHeight(const Vector3& worldPoint) const;
  void ChangeSurfaceGridMode(SurfaceGridMode mode) override;
  bool RaycastToHighPoly(const Ray& ray, float maximumMetres, Vector3& hit) const override;
  bool RaycastToLowPoly(const Ray& ray, float maximumMetres, RayHit& hit) const override;

 private:
  Vector3 NorthWestCorner() const { return {-_sideLength / 2, 0, _sideLength / 2}; }
  void BuildMesh();

  SurfaceMaterials _materials;
  float _sideLength = 0;
  int _meshVerticesPerSide = SIZE_LOW_POLY_GRID;
  std::vector<float> _heights;
  int _heightsPerSide = 0;
  bool _isElevated = false;
};

}  // namespace plom
