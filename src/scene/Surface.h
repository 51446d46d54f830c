// One square tile of terrain about its object: drawn coarsely, asked exactly.
#pragma once

#include "Component.h"
#include "ISurface.h"
#include "Material.h"

namespace plom {

// Grey with white lines once it has a colour; beneath all that lies in the ground.
MaterialPtr CreateGroundMaterial();

// Shared by all tiles, so that a change shows on every one.
struct SurfaceMaterials {
  MaterialPtr Default = CreateGroundMaterial();
  MaterialPtr RadiusClipping = std::make_shared<Material>("Custom/Radius Clipping");
};

class Surface : public Component, public ISurface {
 public:
  static constexpr int SIZE_LOW_POLY_GRID = 9;  // vertices a side of the drawn mesh

  void Initialize(float sideMetres, SurfaceMaterials materials, int meshGridSize = SIZE_LOW_POLY_GRID);
  // Metres above the object; row 0 in the north, column 0 in the west.
  void SetHeights(std::vector<float> heights, int gridSize);

  void ElevateMesh() override;
  void FlattenMesh() override;
  std::optional<Vector3> FindSurfacePoint(const Vector3& worldPoint) const override;
  Vector3 GetSurfacePoint(const Vector3& worldPoint) const override;
  // Metres of the ground above the object, shown or not; none beside the tile.
  std::optional<float> FindRelief(const Vector3& worldPoint) const;
  void ChangeSurfaceGridMode(SurfaceGridMode mode) override;
  bool RaycastToHighPoly(const Ray& ray, float maximumMetres, Vector3& hit) const override;
  bool RaycastToLowPoly(const Ray& ray, float maximumMetres, RayHit& hit) const override;

 private:
  Vector3 StartVertice() const { return {-_side / 2, 0, _side / 2}; }
  void BuildMesh();

  SurfaceMaterials _materials;
  float _side = 0;
  int _meshGridSize = SIZE_LOW_POLY_GRID;
  std::vector<float> _heights;
  int _gridSize = 0;
  bool _isElevated = false;
};

}  // namespace plom
