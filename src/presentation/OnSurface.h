// Keeps what was placed at its height above the terrain or the ellipsoid, whenever that changes.
#pragma once

#include <vector>

#include "ISurface.h"
#include "VertexRenderer.h"

namespace plom {

// What heights are measured from.
struct HeightReference {
  Ref<SceneObject> Root;
  Ref<ISurfacePointDetector> Surface;
  Event<>* SurfaceChanged = nullptr;  // none: it never does
  // Metres of the ground above the root where the surface has never been known, such as beyond the loaded terrain.
  float HeightWithoutSurface = 0;

  // Metres of the surface above the root, under or over that place; none where it does not reach.
  std::optional<float> SurfaceHeightAt(const Vector3& worldPoint) const;
};

// Follows the surface. When that changes under thousands, what stands near the user follows at once, the others within
// some frames.
class SurfaceFollower : public Component {
 public:
  Event<> UpdateHeightEvent;

  ~SurfaceFollower() override;
  virtual void UpdateHeight() = 0;
  virtual std::size_t Cost() const = 0;                                      // in vertices of a line
  virtual bool IsWithin(float metres, const Vector3& worldPoint) const = 0;  // seen from above
  void OnFirstFrame() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  // A frame without a root or a surface is an std::invalid_argument.
  void Follow(const HeightReference& frame);
  const HeightReference& Frame() const { return _frame; }

 private:
  HeightReference _frame;
  Ref<class SurfaceFollowerRegistry> _row;  // none for who follows a surface that never changes
  std::size_t _number = 0;                  // there
};

// Moves one object: its local height is its altitude above the surface's level.
class OnSurfaceObject : public SurfaceFollower {
 public:
  float SurfaceLevel = 0;  // metres above the root

  void Init(double altitude, const HeightReference& frame);
  void UpdateHeight() override;
  std::size_t Cost() const override { return 3; }
  bool IsWithin(float metres, const Vector3& worldPoint) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  float _initialAltitude = 0;
};

// Moves each vertex of a line or area by itself.
class OnSurfaceLine : public SurfaceFollower {
 public:
  // One altitude for each vertex.
  void Init(VertexRenderer& renderer, std::vector<float> initialAltitudes, const HeightReference& frame);
  void UpdateHeight() override;
  std::size_t Cost() const override { return _initialAltitudes.size(); }
  bool IsWithin(float metres, const Vector3& worldPoint) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  // A vertex beside the surface takes the level a little further along the line.
  std::optional<float> FindLevel(std::size_t vertex) const;

  Ref<VertexRenderer> _renderer;
  std::vector<float> _initialAltitudes;
  std::vector<std::optional<float>> _surfaceLevels;
};

using OnSurfaceArea = OnSurfaceLine;

}  // namespace plom
