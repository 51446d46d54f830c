// Bands along lines on the map, as wide on the screen however far it is zoomed. Points are in the map's local
// coordinates, materials give picture and colour.
#pragma once

#include "Graphics2d.h"
#include "Material.h"
#include "ScaleController.h"

namespace plom {

using MapLine = std::vector<Vector2>;

inline constexpr float TOUCH_TOLERANCE = 20;  // canvas units: so far from a finger lies what it means

// Shared by both bands below. The picture lies across the band and is repeated along it, undistorted.
class BaseLineGraphic : public MeshGraphic {
 public:
  // Points count from the graphic's own place, which has a ScaleController.
  void Init(std::vector<std::vector<Vector3>> lines, MaterialPtr material);

 protected:
  virtual float PictureWidth() const = 0;  // half the band's, before scaling
  const std::vector<std::vector<Vector3>>& Lines() const { return _lines; }
  const TexturePtr& Picture() const { return _picture; }
  float ScreenScale() const;  // map units in a unit of the picture
  float DistanceTo(const Vector2& localPoint) const;

 private:
  void Build(const Vector3& scale);

  std::vector<std::vector<Vector3>> _lines;
  TexturePtr _picture;
};

// One line. Needs a picture; without one its whole rectangle can be hit.
class LineGraphic : public BaseLineGraphic {
 public:
  bool Hits(const Vector2& localPoint) const override;

 protected:
  float PictureWidth() const override { return Picture() ? static_cast<float>(Picture()->Width()) : 0; }
};

// Any number of lines; hit as wide as they are drawn, and within a finger's reach.
class MultiPointsLineGraphic : public BaseLineGraphic {
 public:
  static constexpr float DEFAULT_LINE_WIDTH = 8;  // without a picture
  static constexpr float RAYCAST_APPROXIMATION = 2;
  bool Hits(const Vector2& localPoint) const override;
  using BaseLineGraphic::DistanceTo;

 protected:
  float PictureWidth() const override {
    return Picture() ? static_cast<float>(Picture()->Width()) : DEFAULT_LINE_WIDTH;
  }
};

struct CanvasMesh {
  static constexpr float LINE_SCALE_MULTIPLIER = 2.5f;

  // "CanvasLineMesh" below the parent, with a "Line Mesh Segment" for each line.
  static SceneObject& CreateLineMesh(SceneObject& parent, const std::vector<MapLine>& segments,
                                     const MaterialPtr& material, SceneObject& scalingTransform);
  static void AddSegment(const MapLine& linePoints, SceneObject& line, const MaterialPtr& material,
                         SceneObject& scalingTransform);
  // The same with one segment for all lines.
  static SceneObject& CreateAllInOneLineMesh(SceneObject& parent, const std::vector<MapLine>& segments,
                                             const MaterialPtr& material, SceneObject& scalingTransform);
};

}  // namespace plom
