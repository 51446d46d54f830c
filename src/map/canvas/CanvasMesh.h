// Draws lines on the map as bands. Their width on the screen stays the same when the map is zoomed. Points are in the
// map's local coordinates. The material has the band's texture and colour.
#pragma once

#include "Graphics2d.h"
#include "Material.h"
#include "ScaleController.h"

namespace plom {

using MapLine = std::vector<Vector2>;

inline constexpr float TOUCH_TOLERANCE = 20;  // canvas units; a tap within this distance of a line or marker selects it

// Base class of the line graphics. The texture covers the line's width, and is repeated along the line undistorted.
class BaseLineGraphic : public MeshGraphic {
 public:
  // The points are in the local coordinates of this graphic's object, which must have a ScaleController.
  void Init(std::vector<std::vector<Vector3>> lines, MaterialPtr material);

 protected:
  virtual float HalfBandWidth() const = 0;  // LineScale() converts this width to map units
  const std::vector<std::vector<Vector3>>& Lines() const { return _lines; }
  const TexturePtr& LineTexture() const { return _lineTexture; }
  float LineScale() const;  // map units per unit of HalfBandWidth()
  float DistanceFromLines(const Vector2& localPoint) const;

 private:
  void Build(const Vector3& scale);

  std::vector<std::vector<Vector3>> _lines;
  TexturePtr _lineTexture;
};

// The graphic of one line. Needs a texture: without one, the line is invisible, and any touch in its rectangle is a
// hit.
class LineGraphic : public BaseLineGraphic {
 public:
  bool IsHitAt(const Vector2& localPoint) const override;

 protected:
  float HalfBandWidth() const override { return LineTexture() ? static_cast<float>(LineTexture()->Width()) : 0; }
};

// The graphic of several lines. Touches on the drawn band or within TOUCH_TOLERANCE of a line are hits.
class MultiPointsLineGraphic : public BaseLineGraphic {
 public:
  static constexpr float DEFAULT_LINE_WIDTH = 8;  // HalfBandWidth() of lines without a texture
  static constexpr float RAYCAST_APPROXIMATION = 2;
  bool IsHitAt(const Vector2& localPoint) const override;
  using BaseLineGraphic::DistanceFromLines;

 protected:
  float HalfBandWidth() const override {
    return LineTexture() ? static_cast<float>(LineTexture()->Width()) : DEFAULT_LINE_WIDTH;
  }
};

struct CanvasMesh {
  static constexpr float LINE_SCALE_MULTIPLIER = 2.5f;

  // Creates "CanvasLineMesh" as a child of the parent, with one "Line Mesh Segment" for each line.
  static SceneObject& CreateLineMesh(SceneObject& parent, const std::vector<MapLine>& segments,
                                     const MaterialPtr& material, SceneObject& scalingTransform);
  static void AddSegment(const MapLine& linePoints, SceneObject& lineObject, const MaterialPtr& material,
                         SceneObject& scalingTransform);
  // Like CreateLineMesh(), but with a single segment for all lines.
  static SceneObject& CreateAllInOneLineMesh(SceneObject& parent, const std::vector<MapLine>& segments,
                                             const MaterialPtr& material, SceneObject& scalingTransform);
};

}  // namespace plom
