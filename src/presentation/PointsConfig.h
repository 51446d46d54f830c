// The shapes of point objects. Those of plain objects fill a box of 1 × 1 × 1 that stands on the ground, those of
// manholes are 1 m wide and reach 1.5 m down.
#pragma once

#include "Mesh.h"
#include "ObjectTypeData.h"
#include "SceneObject.h"
#include "Texture.h"

namespace plom {

struct PointsConfig {
  static constexpr double DEFAULT_MANHOLE_WIDTH = 1.5;  // metres, as all below
  static constexpr double DEFAULT_MANHOLE_HEIGHT = 1.5;
  static constexpr double DEFAULT_POINT_WIDTH = 0.3;
  static constexpr double DEFAULT_POINT_HEIGHT = 0.3;
  static constexpr float MANHOLE_ORIGIN_MODEL_HALF_HEIGHT = 0.75f;

  // std::invalid_argument for a shape that plain objects do not have.
  static MeshPtr ShapeMesh(Point3DShape shape);
  // An object that is drawn and hit as that shape.
  static Ref<SceneObject> CreateBoundingBox(Point3DShape shape);
  // The same in a colour, at a place in the world.
  static Ref<SceneObject> CreatePrimitive(Point3DShape shape, const Vector3& position, const Vector3& scale,
                                          Colour colour);
  static Ref<SceneObject> CreatePrimitive(Point3DShape shape, const Vector3& position, float height, float width,
                                          Colour colour) {
    return CreatePrimitive(shape, position, {width, height, width}, colour);
  }

  static bool IsManhole(Point3DShape shape);
  static constexpr double MetersToManholeHeight(double meters) { return meters / DEFAULT_MANHOLE_HEIGHT; }  // a scale
  // What continues a manhole's shaft by 1.5 m. std::invalid_argument for other shapes.
  static Ref<SceneObject> CreateManholeLowerPart(Point3DShape shape);
  // A lid of 1 × 1 × 1, its upper side on y = 0.
  static Ref<SceneObject> CreateManholeCover(bool isRound);

  // The mark of a point on the ground: a ring around a fainter disc.
  static TexturePtr ProjectionTexture();
  // What marks a manhole: the outline of its cover, 1 × 1 in the plane of x and y. std::invalid_argument for others.
  static MeshPtr GetManholeProjection(Point3DShape shape);

  // The walls of manholes drawn in their default look: rings of concrete for round ones, bricks for square ones.
  static TexturePtr ManholeTexture(bool isRound);
};

}  // namespace plom
