// The shapes of point objects. Plain ones fill a box of 1 × 1 × 1 m above y = 0. Manholes are 1 m wide, and extend from
// y = 0 down to y = -1.5 m.
#pragma once

#include "Mesh.h"
#include "ObjectTypeData.h"
#include "SceneObject.h"
#include "Texture.h"

namespace plom {

struct PointsConfig {
  // Sizes of points and manholes in metres.
  static constexpr double DEFAULT_MANHOLE_WIDTH = 1.5;
  static constexpr double DEFAULT_MANHOLE_HEIGHT = 1.5;
  static constexpr double DEFAULT_POINT_WIDTH = 0.3;
  static constexpr double DEFAULT_POINT_HEIGHT = 0.3;
  static constexpr float MANHOLE_ORIGIN_MODEL_HALF_HEIGHT = 0.75f;

  // Returns the mesh of this shape. Throws std::invalid_argument for ManholeSymmetric and ManholeAsymmetric, which only
  // ObsoleteManholeBuilder can build.
  static MeshPtr ShapeMesh(Point3DShape shape);
  // Creates an object with the mesh and the collider of this shape.
  static Ref<SceneObject> CreateBoundingBox(Point3DShape shape);
  // Like CreateBoundingBox(), with a colour and a world position.
  static Ref<SceneObject> CreatePrimitive(Point3DShape shape, const Vector3& position, const Vector3& scale,
                                          Colour colour);
  static Ref<SceneObject> CreatePrimitive(Point3DShape shape, const Vector3& position, float height, float width,
                                          Colour colour) {
    return CreatePrimitive(shape, position, {width, height, width}, colour);
  }

  static bool IsManhole(Point3DShape shape);
  // Returns the vertical scale for a manhole of this height. The manhole's mesh is 1.5 m high.
  static constexpr double MetersToManholeHeight(double meters) { return meters / DEFAULT_MANHOLE_HEIGHT; }
  // Creates a part that extends the manhole's shaft by 1.5 m. Throws std::invalid_argument if the shape is not a
  // manhole.
  static Ref<SceneObject> CreateManholeLowerPart(Point3DShape shape);
  // Creates a cover of 1 × 1 × 1 m, with its upper side at y = 0.
  static Ref<SceneObject> CreateManholeCover(bool isRound);

  // The texture for the mark of a point on the ground: a ring round a fainter disc.
  static TexturePtr ProjectionTexture();
  // Returns the outline of the manhole's cover, which is its mark on the ground: 1 × 1 m in the xy plane. Throws
  // std::invalid_argument if the shape is not a manhole.
  static MeshPtr GetManholeProjection(Point3DShape shape);

  // The default texture of a manhole's walls: concrete rings if it is round, bricks if it is square.
  static TexturePtr ManholeTexture(bool isRound);
};

}  // namespace plom
