// Components that keep objects and lines at their height above the terrain or the ellipsoid when that surface changes.
#pragma once

#include <vector>

#include "ISurface.h"
#include "VertexRenderer.h"

namespace plom {

// The surface from which heights are measured.
struct HeightReference {
  Ref<SceneObject> Root;
  Ref<ISurfacePointDetector> Surface;
  Event<>* SurfaceChanged = nullptr;  // null if the surface never changes
  // Height of the ground above the root in metres where the surface was never known, for example outside the loaded
  // terrain.
  float HeightWithoutSurface = 0;

  // Returns the height of the surface above the root in metres, straight above or below the point. nullopt if the
  // surface does not extend to there.
  std::optional<float> SurfaceHeightAt(const Vector3& worldPoint) const;
};

// Base class of components that follow the surface. If a change of the surface affects thousands of them, those near
// the user are updated at once, and the others within some frames.
class SurfaceFollower : public Component {
 public:
  Event<> UpdateHeightEvent;

  ~SurfaceFollower() override;
  virtual void UpdateHeight() = 0;
  virtual std::size_t Cost() const = 0;                                      // time of an update, in vertices of a line
  virtual bool IsWithin(float metres, const Vector3& worldPoint) const = 0;  // horizontal distance only
  void OnFirstFrame() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  // Throws std::invalid_argument if the frame has no root or no surface.
  void Follow(const HeightReference& frame);
  const HeightReference& Frame() const { return _heightReference; }

 private:
  HeightReference _heightReference;
  Ref<class SurfaceFollowerRegistry> _followerRegistry;  // null if the surface never changes, and in copies
  std::size_t _index = 0;                                // of this component in the registry's list
};

// Moves one object: its local y is its altitude plus the height of the surface.
class OnSurfaceObject : public SurfaceFollower {
 public:
  float SurfaceLevel = 0;  // the height of the surface above the root in metres

  void Init(double altitude, const HeightReference& frame);
  void UpdateHeight() override;
  std::size_t Cost() const override { return 3; }
  bool IsWithin(float metres, const Vector3& worldPoint) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  float _initialAltitude = 0;
};

// Moves each vertex of a line or area separately.
class OnSurfaceLine : public SurfaceFollower {
 public:
  // Needs one altitude for each vertex.
  void Init(VertexRenderer& renderer, std::vector<float> initialAltitudes, const HeightReference& frame);
  void UpdateHeight() override;
  std::size_t Cost() const override { return _initialAltitudes.size(); }
  bool IsWithin(float metres, const Vector3& worldPoint) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  // Returns the height of the surface at the vertex. If the vertex is outside the surface, looks for a point inside on
  // the first tenth of the way to a neighbouring vertex.
  std::optional<float> FindSurfaceHeight(std::size_t vertex) const;

  Ref<VertexRenderer> _renderer;
  std::vector<float> _initialAltitudes;
  std::vector<std::optional<float>> _surfaceLevels;
};

using OnSurfaceArea = OnSurfaceLine;

}  // namespace plom
