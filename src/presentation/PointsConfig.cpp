/*
 * Builds the meshes, objects and textures for points and manholes, and keeps meshes and textures
 * in static variables so that objects of the same shape share them. A shape is described either by
 * rings, each with a radius and a height, which become a solid, or by corner points, which become
 * a convex hull. Plain solids made of rings are fitted into a unit box, while manholes keep their
 * heights as written, from y = 0 down to SHAFT_BOTTOM_Y. The lower part of a manhole is measured
 * from its finished mesh. Whether a bottom or cover is square comes from separate lists, which
 * must agree with the rings.
 */
#include "PointsConfig.h"

#include <numbers>

#include "MeshPart.h"
#include "PlacemarkLoader.h"
#include "Rays.h"
#include "Renderer.h"
#include "Solids.h"

namespace plom {
namespace {

constexpr int CIRCLE_CORNERS = 32;  // a polygon with so many corners looks like a circle
constexpr int SQUARE_CORNERS = 4;
// Must stay the negative of DEFAULT_MANHOLE_HEIGHT, because MetersToManholeHeight() divides by
// that height to get a scale. CreateLowerPartMesh() also finds the bottom of a shaft by this exact
// value.
constexpr float SHAFT_BOTTOM_Y = -1.5f;
constexpr float GOLDEN_RATIO = std::numbers::phi_v<float>;

// Adds the points (±x, ±y, ±z), with all combinations of signs.
void AddMirroredPoints(std::vector<Vector3>& points, const Vector3& corner) {
  // A coordinate of 0 gives the same point for both signs, so (0, 1, 1.618) adds 8 points, of
  // which 4 are different. CreateConvexHull() therefore has to accept duplicates.
  for (const float x : {-corner.x, corner.x})
    for (const float y : {-corner.y, corner.y})
      for (const float z : {-corner.z, corner.z}) points.emplace_back(x, y, z);
}

// The 12 corners are those of three golden rectangles, one in each coordinate plane.
MeshData Icosahedron() {
  std::vector<Vector3> points;
  for (const Vector3& corner : {Vector3(0, 1, GOLDEN_RATIO), Vector3(1, GOLDEN_RATIO, 0), Vector3(GOLDEN_RATIO, 0, 1)})
    AddMirroredPoints(points, corner);
  return CreateConvexHull(points);
}

// The 20 corners are the 8 of a cube and 4 from each of three rectangles. They have the same
// distance √3 from the centre, since 1 / 1.618² + 1.618² = 0.382 + 2.618 = 3.
MeshData Dodecahedron() {
  std::vector<Vector3> points;
  for (const Vector3& corner : {Vector3(1, 1, 1), Vector3(0, 1 / GOLDEN_RATIO, GOLDEN_RATIO),
                                Vector3(1 / GOLDEN_RATIO, GOLDEN_RATIO, 0), Vector3(GOLDEN_RATIO, 0, 1 / GOLDEN_RATIO)})
    AddMirroredPoints(points, corner);
  return CreateConvexHull(points);
}

// Returns the part of a ball above this latitude in degrees.
MeshData CreateBall(float startLatitude) {
  constexpr int ARC_SEGMENTS = 16;
  std::vector<SolidRing> rings;
  for (int i = 0; i <= ARC_SEGMENTS; ++i) {
    // Goes up to the pole in equal steps of latitude. With a start of -90, step 8 is the equator,
    // with the radius 0.5 at y = 0. In float, the cosine of 90° can be slightly below 0, so it is
    // limited to keep the last radius from becoming negative.
    const float angle = glm::radians(std::lerp(startLatitude, 90.0f, static_cast<float>(i) / ARC_SEGMENTS));
    rings.push_back({std::max(std::cos(angle), 0.0f) / 2, std::sin(angle) / 2});
  }
  return SolidFromRings(rings, CIRCLE_CORNERS);
}

MeshData CreateShapeMesh(Point3DShape shape) {
  // Fitting is needed because the rings alone need not fill the box: a regular triangle, for
  // example, is not as wide as it is deep.
  const auto createSolid = [](std::vector<SolidRing> rings, int cornerCount) {
    return FitIntoUnitBox(SolidFromRings(rings, cornerCount));
  };
  // Shafts are not fitted, because that would move their top away from y = 0 and widen those that
  // are narrower at the bottom.
  const auto createShaft = [](std::vector<SolidRing> rings, int cornerCount) {
    return SolidFromRings(rings, cornerCount);
  };
  // One list of rings has one corner count, so a manhole that changes between round and square
  // consists of two solids that meet at the same height.
  const auto joinShafts = [](const MeshData& upper, const MeshData& lower) { return MergeMeshes({upper, lower}); };
  constexpr float FRAME_BOTTOM_Y = -0.12f;  // of the frame round the cover
  switch (shape) {
    case Point3DShape::Cylinder: return createSolid({{0.5f, 0}, {0.5f, 1}}, CIRCLE_CORNERS);
    case Point3DShape::Rectangle:
    case Point3DShape::SquarePrism: return createSolid({{0.5f, 0}, {0.5f, 1}}, SQUARE_CORNERS);
    case Point3DShape::Cuboid:
      return createSolid({{0.45f, 0}, {0.5f, 0.05f}, {0.5f, 0.95f}, {0.45f, 1}}, SQUARE_CORNERS);
    case Point3DShape::Sphere: return FitIntoUnitBox(CreateBall(-90));
    case Point3DShape::HalfSphere: return FitIntoUnitBox(CreateBall(0));
    case Point3DShape::TriangularPyramid: return createSolid({{0.5f, 0}, {0, 1}}, 3);
    case Point3DShape::SquarePyramid: return createSolid({{0.5f, 0}, {0, 1}}, SQUARE_CORNERS);
    case Point3DShape::Cone: return createSolid({{0.5f, 0}, {0, 1}}, CIRCLE_CORNERS);
    case Point3DShape::TriangularPrism: return createSolid({{0.5f, 0}, {0.5f, 1}}, 3);
    case Point3DShape::HexagonPrism: return createSolid({{0.5f, 0}, {0.5f, 1}}, 6);
    case Point3DShape::Rhombus: {  // the long diagonal of its base connects two corners of the box
      std::vector<Vector3> corners;
      // This base already reaches from -0.5 to 0.5 in x and z, so the hull needs no fitting. Its
      // diagonals are about 1.41 m and 0.57 m long.
      for (const float y : {0.0f, 1.0f})
        corners.insert(corners.end(), {{0.5f, y, 0.5f}, {-0.5f, y, -0.5f}, {0.2f, y, -0.2f}, {-0.2f, y, 0.2f}});
      return CreateConvexHull(corners);
    }
    case Point3DShape::Diamond: return createSolid({{0, 0}, {0.5f, 0.65f}, {0.3f, 1}}, 8);
    case Point3DShape::Dodecahedron: return FitIntoUnitBox(Dodecahedron());
    case Point3DShape::Icosahedron: return FitIntoUnitBox(Icosahedron());

    case Point3DShape::ManholeSymmetricType1:
      return createShaft({{0.5f, SHAFT_BOTTOM_Y}, {0.5f, -0.7f}, {0.3f, -0.25f}, {0.3f, 0}}, CIRCLE_CORNERS);
    case Point3DShape::ManholeSymmetricType2: return createShaft({{0.5f, SHAFT_BOTTOM_Y}, {0.3f, 0}}, CIRCLE_CORNERS);
    case Point3DShape::ManholeAsymmetricType1:
      return createShaft({{0.5f, SHAFT_BOTTOM_Y}, {0.5f, -0.7f}, {0.3f, -0.25f, 0.2f}, {0.3f, 0, 0.2f}},
                         CIRCLE_CORNERS);
    case Point3DShape::ManholeAsymmetricType2:
      return createShaft({{0.5f, SHAFT_BOTTOM_Y}, {0.3f, 0, 0.2f}}, CIRCLE_CORNERS);
    // Two rings at the same height make a flat step. Here the frame juts out from 0.42 to 0.5 at y
    // = -0.12.
    case Point3DShape::ManholeRoundType1:
      return createShaft({{0.42f, SHAFT_BOTTOM_Y}, {0.42f, FRAME_BOTTOM_Y}, {0.5f, FRAME_BOTTOM_Y}, {0.5f, 0}},
                         CIRCLE_CORNERS);
    case Point3DShape::ManholeRoundType2:
      return createShaft({{0.5f, SHAFT_BOTTOM_Y}, {0.5f, -0.6f}, {0.35f, -0.6f}, {0.35f, 0}}, CIRCLE_CORNERS);
    case Point3DShape::ManholeRoundType3:
      return joinShafts(createShaft({{0.35f, -0.6f}, {0.35f, 0}}, CIRCLE_CORNERS),
                        createShaft({{0.5f, SHAFT_BOTTOM_Y}, {0.5f, -0.6f}}, SQUARE_CORNERS));
    case Point3DShape::ManholeSquareType1:
      return createShaft({{0.42f, SHAFT_BOTTOM_Y}, {0.42f, FRAME_BOTTOM_Y}, {0.5f, FRAME_BOTTOM_Y}, {0.5f, 0}},
                         SQUARE_CORNERS);
    case Point3DShape::ManholeSquareType2:
      return createShaft({{0.5f, SHAFT_BOTTOM_Y}, {0.5f, -0.6f}, {0.35f, -0.6f}, {0.35f, 0}}, SQUARE_CORNERS);
    case Point3DShape::ManholeSquareType3:
      return joinShafts(createShaft({{0.5f, -0.6f}, {0.5f, 0}}, SQUARE_CORNERS),
                        createShaft({{0.4f, SHAFT_BOTTOM_Y}, {0.4f, -0.6f}}, CIRCLE_CORNERS));
    case Point3DShape::ManholeSquareType4:
      return joinShafts(createShaft({{0.5f, FRAME_BOTTOM_Y}, {0.5f, 0}}, SQUARE_CORNERS),
                        createShaft({{0.5f, SHAFT_BOTTOM_Y}, {0.5f, FRAME_BOTTOM_Y}}, CIRCLE_CORNERS));
    case Point3DShape::ManholeCylinderType1: return createShaft({{0.5f, SHAFT_BOTTOM_Y}, {0.5f, 0}}, CIRCLE_CORNERS);
    case Point3DShape::ManholeCylinderType2:
      return joinShafts(createShaft({{0.5f, -1}, {0.5f, 0}}, CIRCLE_CORNERS),
                        createShaft({{0.5f, SHAFT_BOTTOM_Y}, {0.5f, -1}}, SQUARE_CORNERS));
    case Point3DShape::ManholeBoxType1: return createShaft({{0.5f, SHAFT_BOTTOM_Y}, {0.5f, 0}}, SQUARE_CORNERS);
    default: throw std::invalid_argument("There is no point object of the shape " + std::string(ToText(shape)) + ".");
  }
}

// Describes the lowest ring, not the top: ManholeRoundType3 stands on a square shaft, but
// ManholeSquareType3 and ManholeSquareType4 stand on round ones. A new manhole with a square
// bottom must be added here too, or its lower part becomes round.
bool HasSquareBottom(Point3DShape manhole) {
  switch (manhole) {
    case Point3DShape::ManholeRoundType3:
    case Point3DShape::ManholeSquareType1:
    case Point3DShape::ManholeSquareType2:
    case Point3DShape::ManholeCylinderType2:
    case Point3DShape::ManholeBoxType1: return true;
    default: return false;
  }
}

// Kept apart from HasSquareBottom(), because the top and the bottom of a manhole can differ. A
// kind that is not listed gets the round outline.
bool HasSquareCover(Point3DShape manhole) {
  switch (manhole) {
    case Point3DShape::ManholeSquareType1:
    case Point3DShape::ManholeSquareType2:
    case Point3DShape::ManholeSquareType3:
    case Point3DShape::ManholeSquareType4: return true;
    default: return false;
  }
}

// Creates a shaft as wide as the bottom of the manhole.
MeshPtr CreateLowerPartMesh(Point3DShape manhole) {
  // Measures the lowest ring, so that the lower part continues the shaft and not a wider frame:
  // 0.42 for ManholeRoundType1, although its frame has the radius 0.5. The exact comparison works
  // only while the mesh keeps SHAFT_BOTTOM_Y unchanged. If no position matched, the radius would
  // stay 0.
  float radius = 0;
  for (const Vector3& position : PointsConfig::ShapeMesh(manhole)->Data().Positions)
    if (position.y == SHAFT_BOTTOM_Y) radius = std::max(radius, position.x);
  return std::make_shared<Mesh>(SolidFromRings({{radius, SHAFT_BOTTOM_Y}, {radius, 0}},
                                               HasSquareBottom(manhole) ? SQUARE_CORNERS : CIRCLE_CORNERS));
}

// The mesh is shared with other objects, so a change to it would show on them too.
Ref<SceneObject> CreateObjectWithMesh(const char* name, MeshPtr mesh) {
  auto object = SceneObject::Create(name);
  object->Add<MeshRenderer>().SetSharedMesh(std::move(mesh));
  object->Add<MeshCollider>();
  return object;
}

}  // namespace

// Creates a mesh when its shape is first requested. If CreateShapeMesh() throws, an empty entry
// stays in the map, so the next call tries again instead of returning null.
MeshPtr PointsConfig::ShapeMesh(Point3DShape shape) {
  static std::map<Point3DShape, MeshPtr> meshes;
  MeshPtr& mesh = meshes[shape];
  if (!mesh) mesh = std::make_shared<Mesh>(CreateShapeMesh(shape));
  return mesh;
}

Ref<SceneObject> PointsConfig::CreateBoundingBox(Point3DShape shape) {
  return CreateObjectWithMesh("BoundingBox", ShapeMesh(shape));
}

Ref<SceneObject> PointsConfig::CreatePrimitive(Point3DShape shape, const Vector3& position, const Vector3& scale,
                                               Colour colour) {
  auto object = CreateBoundingBox(shape);
  const MaterialPtr material = NewPlacemarkMaterial("white");
  material->SetMainColour(colour);
  object->Get<MeshRenderer>()->SetSharedMaterial(material);
  // Plain meshes are 1 m in size, so their scale is the size in metres. A manhole's height must
  // first go through MetersToManholeHeight(): 3 m becomes the scale 2.
  object->SetLocalScale(scale);
  object->SetPosition(position);
  return object;
}

// Depends on the order of the enum: a new kind of manhole must be declared between these two
// values.
bool PointsConfig::IsManhole(Point3DShape shape) {
  return shape >= Point3DShape::ManholeSymmetricType1 && shape <= Point3DShape::ManholeBoxType1;
}

// The part has its top at its own y = 0, like the manhole itself, so it has to be placed at the
// bottom of the shaft to extend it.
Ref<SceneObject> PointsConfig::CreateManholeLowerPart(Point3DShape shape) {
  if (!IsManhole(shape)) throw std::invalid_argument("Shape " + std::string(ToText(shape)) + " is not manhole");
  static std::map<Point3DShape, MeshPtr> meshes;
  MeshPtr& mesh = meshes[shape];
  if (!mesh) mesh = CreateLowerPartMesh(shape);
  return CreateObjectWithMesh("LowerPart", mesh);
}

// Since the top is at y = 0, a vertical scale changes how far the cover reaches down, but leaves
// its upper side in place.
Ref<SceneObject> PointsConfig::CreateManholeCover(bool isRound) {
  static const auto createCoverMesh = [](int cornerCount) {
    return std::make_shared<Mesh>(SolidFromRings({{0.5f, -1}, {0.5f, 0}}, cornerCount));
  };
  static const MeshPtr roundCover = createCoverMesh(CIRCLE_CORNERS), squareCover = createCoverMesh(SQUARE_CORNERS);
  return CreateObjectWithMesh("Cover", isRound ? roundCover : squareCover);
}

MeshPtr PointsConfig::GetManholeProjection(Point3DShape shape) {
  constexpr float OUTER_RADIUS = 0.5f, INNER_RADIUS = 0.42f;
  if (!IsManhole(shape)) throw std::invalid_argument("Shape " + std::string(ToText(shape)) + " is not manhole");
  static const auto createCoverOutline = [](int cornerCount) {
    MeshData outline;
    for (int i = 0; i < cornerCount; ++i) {
      // Starts half a step from the y axis, so that the sides of the square are parallel to the
      // axes. Its first corner is at 45°, and the factor √2 moves it out to (0.5, 0.5).
      const float angle = std::numbers::pi_v<float> * (2 * static_cast<float>(i) + 1) / static_cast<float>(cornerCount);
      const float cornerFactor = cornerCount == SQUARE_CORNERS ? std::numbers::sqrt2_v<float> : 1;
      for (const float radius : {OUTER_RADIUS, INNER_RADIUS})
        outline.Positions.push_back(Vector3(std::sin(angle), std::cos(angle), 0) * radius * cornerFactor);
      // Positions alternate between the outer and the inner edge, so a and b are outer ones, and a
      // + 1 and b + 1 are the inner ones beside them. The remainder closes the ring: for the last
      // side of a square, a is 6 and b is 0.
      const auto a = static_cast<std::uint32_t>(2 * i), b = static_cast<std::uint32_t>(2 * (i + 1) % (2 * cornerCount));
      outline.Indices().insert(outline.Indices().end(), {a, b, b + 1, a, b + 1, a + 1});
    }
    outline.Uv0.assign(outline.Positions.size(), Vector4(0));
    outline.RecalculateNormals();
    return std::make_shared<Mesh>(std::move(outline));
  };
  static const MeshPtr roundOutline = createCoverOutline(CIRCLE_CORNERS),
                       squareOutline = createCoverOutline(SQUARE_CORNERS);
  return HasSquareCover(shape) ? squareOutline : roundOutline;
}

TexturePtr PointsConfig::ProjectionTexture() {
  constexpr int SIDE_PIXELS = 64;
  constexpr float DISC_RADIUS = SIDE_PIXELS / 2.0f, RING_WIDTH = 6;
  static const TexturePtr texture = [] {
    // The background is white with alpha 0 rather than black, so that smoothing between pixels
    // does not darken the rim.
    Image image(SIDE_PIXELS, SIDE_PIXELS, {1, 1, 1, 0});
    for (int y = 0; y < SIDE_PIXELS; ++y)
      for (int x = 0; x < SIDE_PIXELS; ++x) {
        // Measures from the centre of the pixel. Pixel (0, 32) is 31.5 away and belongs to the
        // opaque ring, which starts at 26, while pixel (0, 0) is 45 away and stays transparent.
        const float distanceFromCentre =
            std::hypot(static_cast<float>(x) + 0.5f - DISC_RADIUS, static_cast<float>(y) + 0.5f - DISC_RADIUS);
        if (distanceFromCentre < DISC_RADIUS)
          image.SetPixel(x, y, {1, 1, 1, distanceFromCentre > DISC_RADIUS - RING_WIDTH ? 1 : 0.4f});
      }
    return std::make_shared<Texture>(std::move(image));
  }();
  return texture;
}

TexturePtr PointsConfig::ManholeTexture(bool isRound) {
  constexpr int SIDE_PIXELS = 64, BRICK_HEIGHT = 16, JOINT_WIDTH = 2, BRICK_LENGTH = 32;
  static const auto drawWallTexture = [](bool isRound) {
    Image image(SIDE_PIXELS, SIDE_PIXELS, {0.78f, 0.77f, 0.75f, 1});
    for (int y = 0; y < SIDE_PIXELS; ++y)
      for (int x = 0; x < SIDE_PIXELS; ++x) {
        // Shifts every other row by half a brick. In row 1, at y = 20, a vertical joint starts at
        // x = 16, because 16 + 16 is a multiple of 32. The image holds 4 rows of 2 bricks, so the
        // pattern continues without a break where it repeats. Round walls have just horizontal
        // joints, 32 pixels apart.
        const int shiftedX = x + (y / BRICK_HEIGHT % 2 ? BRICK_LENGTH / 2 : 0);
        const bool isJoint = y % (isRound ? BRICK_LENGTH : BRICK_HEIGHT) < JOINT_WIDTH ||
                             (!isRound && shiftedX % BRICK_LENGTH < JOINT_WIDTH);
        if (isJoint) image.SetPixel(x, y, {0.5f, 0.49f, 0.47f, 1});
      }
    return std::make_shared<Texture>(std::move(image), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
  };
  static const TexturePtr roundTexture = drawWallTexture(true), squareTexture = drawWallTexture(false);
  return isRound ? roundTexture : squareTexture;
}

}  // namespace plom
