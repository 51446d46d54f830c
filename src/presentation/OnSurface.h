// Keeps what was placed at its height above the terrain or the ellipsoid, whenever that changes.
#pragma once

#include <vector>

#include "ISurface.h"
#include "VertexRenderer.h"

namespace plom {

// What heights are measured from.
struct HeightFrame {
  Ref<SceneObject> Root;
  Ref<ISurfacePointDetector> Surface;
  Event<>* SurfaceChanged = nullptr;  // none: it never does
  // Metres of the ground above the root where the surface has never been known, such as beyond the loaded terrain.
  float LevelWithoutSurface = 0;

  // Metres of the surface above the root, under or over that place; none where it does not reach.
  std::optional<float> LevelAt(const Vector3& worldPoint) const;
};

// Moves one object: its local height is its altitude above the surface's level.
class OnSurfaceObject : public Component {
 public:
  Event<> UpdateHeightEvent;
  float SurfaceLevel = 0;  // metres above the root

  // A frame without a root or a surface is an std::invalid_argument.
  void Init(double altitude, const HeightFrame& frame);
  void UpdateHeight();
  void OnFirstFrame() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  float _initialAltitude = 0;
  HeightFrame _frame;
};

// Moves each vertex of a line or area by itself. When the surface changes under thousands of them, some follow a few
// frames later.
class OnSurfaceLine : public Component {
 public:
  Event<> UpdateHeightEvent;

  // One altitude for each vertex.
  void Init(VertexRenderer& renderer, std::vector<float> initialAltitudes, const HeightFrame& frame);
  void UpdateHeight();
  void OnFirstFrame() override;
  void OnEveryFrame() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  void FollowSurface();
  // A vertex beside the surface takes the level a little further along the line.
  std::optional<float> FindLevel(std::size_t vertex) const;

  Ref<VertexRenderer> _renderer;
  std::vector<float> _initialAltitudes;
  std::vector<std::optional<float>> _surfaceLevels;
  bool _isBehind = false;
  HeightFrame _frame;
};

using OnSurfaceArea = OnSurfaceLine;

}  // namespace plom
