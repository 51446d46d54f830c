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
  // Assumed height of the surface above the root in metres, used until its real height is known, for example outside
  // the loaded terrain.
  float DefaultSurfaceHeight = 0;

  // Returns the height of the surface above the root in metres, straight above or below the point, or nullopt if there
  // is no surface at this point.
  std::optional<float> SurfaceHeightAt(const Vector3& worldPoint) const;
};

// Base class of components that follow the surface. If a change of the surface affects thousands of them, those near
// the user are updated at once, and the others within some frames.
class SurfaceFollower : public Component {
 public:
  Event<> UpdateHeightEvent;

  ~SurfaceFollower() override;
  virtual void UpdateHeight() = 0;
  virtual std::size_t CostOfUpdate() const = 0;                                      // measured in vertices of a line
  virtual bool IsWithinDistance(float metres, const Vector3& worldPoint) const = 0;  // ignores differences in height
  void OnFirstFrame() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  // Updates this component whenever the surface changes. Throws std::invalid_argument if heightReference has no root or
  // no surface.
  void FollowSurface(const HeightReference& heightReference);
  const HeightReference& GetHeightReference() const { return _heightReference; }

 private:
  HeightReference _heightReference;
  Ref<class SurfaceFollowerRegistry> _followerRegistry;  // null if the surface never changes, and in copies
  std::size_t _indexInRegistry = 0;
};

// Moves one object: its local y is its altitude plus the height of the surface.
class OnSurfaceObject : public SurfaceFollower {
 public:
  float SurfaceLevel = 0;  // the height of the surface above the root in metres

  void Init(double altitude, const HeightReference& heightReference);
  void UpdateHeight() override;
  std::size_t CostOfUpdate() const override { return 3; }
  bool IsWithinDistance(float metres, const Vector3& worldPoint) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  float _initialAltitude = 0;
};

// Moves each vertex of a line or area separately.
class OnSurfaceLine : public SurfaceFollower {
 public:
  // initialAltitudes are the heights of the vertices above the surface. Throws std::invalid_argument if the renderer
  // has another number of vertices.
  void Init(VertexRenderer& renderer, std::vector<float> initialAltitudes, const HeightReference& heightReference);
  void UpdateHeight() override;
  std::size_t CostOfUpdate() const override { return _initialAltitudes.size(); }
  bool IsWithinDistance(float metres, const Vector3& worldPoint) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  // Returns the height of the surface at this vertex. If there is no surface at the vertex, tries points on the first
  // tenth of the way to a neighbouring vertex.
  std::optional<float> FindSurfaceHeight(std::size_t vertex) const;

  Ref<VertexRenderer> _renderer;
  std::vector<float> _initialAltitudes;
  std::vector<std::optional<float>> _surfaceLevels;
};

using OnSurfaceArea = OnSurfaceLine;

}  // namespace plom
