#include "PointsConfig.h"

#include <numbers>

#include "MeshPart.h"
#include "PlacemarkLoader.h"
#include "Rays.h"
#include "Renderer.h"
#include "Solids.h"

namespace plom {
namespace {

constexpr int ROUND_CORNERS = 32;  // number of corners that look like a circle
constexpr int SQUARE_CORNERS = 4;
constexpr float SHAFT_BOTTOM = -1.5f;
constexpr float GOLDEN_RATIO = std::numbers::phi_v<float>;

// Adds the points (±x, ±y, ±z), with all combinations of signs.
void AddMirrored(std::vector<Vector3>& points, const Vector3& corner) {
  for (const float x : {-corner.x, corner.x})
    for (const float y : {-corner.y, corner.y})
      for (const float z : {-corner.z, corner.z}) points.emplace_back(x, y, z);
}

MeshData Icosahedron() {
  std::vector<Vector3> points;
  for (const Vector3& corner : {Vector3(0, 1, GOLDEN_RATIO), Vector3(1, GOLDEN_RATIO, 0), Vector3(GOLDEN_RATIO, 0, 1)})
    AddMirrored(points, corner);
  return ConvexSolid(points);
}

MeshData Dodecahedron() {
  std::vector<Vector3> points;
  for (const Vector3& corner : {Vector3(1, 1, 1), Vector3(0, 1 / GOLDEN_RATIO, GOLDEN_RATIO),
                                Vector3(1 / GOLDEN_RATIO, GOLDEN_RATIO, 0), Vector3(GOLDEN_RATIO, 0, 1 / GOLDEN_RATIO)})
    AddMirrored(points, corner);
  return ConvexSolid(points);
}

MeshData Ball(float fromDegrees) {
  constexpr int ARC_SEGMENTS = 16;
  std::vector<SolidRing> rings;
  for (int i = 0; i <= ARC_SEGMENTS; ++i) {
    const float angle = glm::radians(std::lerp(fromDegrees, 90.0f, static_cast<float>(i) / ARC_SEGMENTS));
    rings.push_back({std::max(std::cos(angle), 0.0f) / 2, std::sin(angle) / 2});
  }
  return SolidFromRings(rings, ROUND_CORNERS);
}

MeshData CreateMesh(Point3DShape shape) {
  const auto solid = [](std::vector<SolidRing> rings, int corners) {
    return FilledUnitBox(SolidFromRings(rings, corners));
  };
  const auto shaft = [](std::vector<SolidRing> rings, int corners) { return SolidFromRings(rings, corners); };
  const auto joined = [](const MeshData& upper, const MeshData& lower) { return MergeMeshes({upper, lower}); };
  constexpr float RIM = -0.12f;  // y of the bottom of the frame round the cover
  switch (shape) {
    case Point3DShape::Cylinder: return solid({{0.5f, 0}, {0.5f, 1}}, ROUND_CORNERS);
    case Point3DShape::Rectangle:
    case Point3DShape::SquarePrism: return solid({{0.5f, 0}, {0.5f, 1}}, SQUARE_CORNERS);
    case Point3DShape::Cuboid: return solid({{0.45f, 0}, {0.5f, 0.05f}, {0.5f, 0.95f}, {0.45f, 1}}, SQUARE_CORNERS);
    case Point3DShape::Sphere: return FilledUnitBox(Ball(-90));
    case Point3DShape::HalfSphere: return FilledUnitBox(Ball(0));
    case Point3DShape::TriangularPyramid: return solid({{0.5f, 0}, {0, 1}}, 3);
    case Point3DShape::SquarePyramid: return solid({{0.5f, 0}, {0, 1}}, SQUARE_CORNERS);
    case Point3DShape::Cone: return solid({{0.5f, 0}, {0, 1}}, ROUND_CORNERS);
    case Point3DShape::TriangularPrism: return solid({{0.5f, 0}, {0.5f, 1}}, 3);
    case Point3DShape::HexagonPrism: return solid({{0.5f, 0}, {0.5f, 1}}, 6);
    case Point3DShape::Rhombus: {  // its long diagonal is that of the box
      std::vector<Vector3> corners;
      for (const float y : {0.0f, 1.0f})
        corners.insert(corners.end(), {{0.5f, y, 0.5f}, {-0.5f, y, -0.5f}, {0.2f, y, -0.2f}, {-0.2f, y, 0.2f}});
      return ConvexSolid(corners);
    }
    case Point3DShape::Diamond: return solid({{0, 0}, {0.5f, 0.65f}, {0.3f, 1}}, 8);
    case Point3DShape::Dodecahedron: return FilledUnitBox(Dodecahedron());
    case Point3DShape::Icosahedron: return FilledUnitBox(Icosahedron());

    case Point3DShape::ManholeSymmetricType1:
      return shaft({{0.5f, SHAFT_BOTTOM}, {0.5f, -0.7f}, {0.3f, -0.25f}, {0.3f, 0}}, ROUND_CORNERS);
    case Point3DShape::ManholeSymmetricType2: return shaft({{0.5f, SHAFT_BOTTOM}, {0.3f, 0}}, ROUND_CORNERS);
    case Point3DShape::ManholeAsymmetricType1:
      return shaft({{0.5f, SHAFT_BOTTOM}, {0.5f, -0.7f}, {0.3f, -0.25f, 0.2f}, {0.3f, 0, 0.2f}}, ROUND_CORNERS);
    case Point3DShape::ManholeAsymmetricType2: return shaft({{0.5f, SHAFT_BOTTOM}, {0.3f, 0, 0.2f}}, ROUND_CORNERS);
    case Point3DShape::ManholeRoundType1:
      return shaft({{0.42f, SHAFT_BOTTOM}, {0.42f, RIM}, {0.5f, RIM}, {0.5f, 0}}, ROUND_CORNERS);
    case Point3DShape::ManholeRoundType2:
      return shaft({{0.5f, SHAFT_BOTTOM}, {0.5f, -0.6f}, {0.35f, -0.6f}, {0.35f, 0}}, ROUND_CORNERS);
    case Point3DShape::ManholeRoundType3:
      return joined(shaft({{0.35f, -0.6f}, {0.35f, 0}}, ROUND_CORNERS),
                    shaft({{0.5f, SHAFT_BOTTOM}, {0.5f, -0.6f}}, SQUARE_CORNERS));
    case Point3DShape::ManholeSquareType1:
      return shaft({{0.42f, SHAFT_BOTTOM}, {0.42f, RIM}, {0.5f, RIM}, {0.5f, 0}}, SQUARE_CORNERS);
    case Point3DShape::ManholeSquareType2:
      return shaft({{0.5f, SHAFT_BOTTOM}, {0.5f, -0.6f}, {0.35f, -0.6f}, {0.35f, 0}}, SQUARE_CORNERS);
    case Point3DShape::ManholeSquareType3:
      return joined(shaft({{0.5f, -0.6f}, {0.5f, 0}}, SQUARE_CORNERS),
                    shaft({{0.4f, SHAFT_BOTTOM}, {0.4f, -0.6f}}, ROUND_CORNERS));
    case Point3DShape::ManholeSquareType4:
      return joined(shaft({{0.5f, RIM}, {0.5f, 0}}, SQUARE_CORNERS),
                    shaft({{0.5f, SHAFT_BOTTOM}, {0.5f, RIM}}, ROUND_CORNERS));
    case Point3DShape::ManholeCylinderType1: return shaft({{0.5f, SHAFT_BOTTOM}, {0.5f, 0}}, ROUND_CORNERS);
    case Point3DShape::ManholeCylinderType2:
      return joined(shaft({{0.5f, -1}, {0.5f, 0}}, ROUND_CORNERS),
                    shaft({{0.5f, SHAFT_BOTTOM}, {0.5f, -1}}, SQUARE_CORNERS));
    case Point3DShape::ManholeBoxType1: return shaft({{0.5f, SHAFT_BOTTOM}, {0.5f, 0}}, SQUARE_CORNERS);
    default: throw std::invalid_argument("There is no point object of the shape " + std::string(ToText(shape)) + ".");
  }
}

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

bool HasSquareProjection(Point3DShape manhole) {
  switch (manhole) {
    case Point3DShape::ManholeSquareType1:
    case Point3DShape::ManholeSquareType2:
    case Point3DShape::ManholeSquareType3:
    case Point3DShape::ManholeSquareType4: return true;
    default: return false;
  }
}

// Creates a shaft as wide as the bottom of the manhole.
MeshPtr MakeLowerPart(Point3DShape manhole) {
  float radius = 0;
  for (const Vector3& position : PointsConfig::ShapeMesh(manhole)->Data().Positions)
    if (position.y == SHAFT_BOTTOM) radius = std::max(radius, position.x);
  return std::make_shared<Mesh>(
      SolidFromRings({{radius, SHAFT_BOTTOM}, {radius, 0}}, HasSquareBottom(manhole) ? SQUARE_CORNERS : ROUND_CORNERS));
}

Ref<SceneObject> CreateShape(const char* name, MeshPtr mesh) {
  auto object = SceneObject::Create(name);
  object->Add<MeshRenderer>().SetSharedMesh(std::move(mesh));
  object->Add<MeshCollider>();
  return object;
}

}  // namespace

MeshPtr PointsConfig::ShapeMesh(Point3DShape shape) {
  static std::map<Point3DShape, MeshPtr> meshes;
  MeshPtr& mesh = meshes[shape];
  if (!mesh) mesh = std::make_shared<Mesh>(CreateMesh(shape));
  return mesh;
}

Ref<SceneObject> PointsConfig::CreateBoundingBox(Point3DShape shape) {
  return CreateShape("BoundingBox", ShapeMesh(shape));
}

Ref<SceneObject> PointsConfig::CreatePrimitive(Point3DShape shape, const Vector3& position, const Vector3& scale,
                                               Colour colour) {
  auto object = CreateBoundingBox(shape);
  const MaterialPtr material = NewPlacemarkMaterial("white");
  material->SetMainColour(colour);
  object->Get<MeshRenderer>()->SetSharedMaterial(material);
  object->SetLocalScale(scale);
  object->SetPosition(position);
  return object;
}

bool PointsConfig::IsManhole(Point3DShape shape) {
  return shape >= Point3DShape::ManholeSymmetricType1 && shape <= Point3DShape::ManholeBoxType1;
}

Ref<SceneObject> PointsConfig::CreateManholeLowerPart(Point3DShape shape) {
  if (!IsManhole(shape)) throw std::invalid_argument("Shape " + std::string(ToText(shape)) + " is not manhole");
  static std::map<Point3DShape, MeshPtr> meshes;
  MeshPtr& mesh = meshes[shape];
  if (!mesh) mesh = MakeLowerPart(shape);
  return CreateShape("LowerPart", mesh);
}

Ref<SceneObject> PointsConfig::CreateManholeCover(bool isRound) {
  static const auto make = [](int corners) {
    return std::make_shared<Mesh>(SolidFromRings({{0.5f, -1}, {0.5f, 0}}, corners));
  };
  static const MeshPtr round = make(ROUND_CORNERS), square = make(SQUARE_CORNERS);
  return CreateShape("Cover", isRound ? round : square);
}

MeshPtr PointsConfig::GetManholeProjection(Point3DShape shape) {
  constexpr float OUTER = 0.5f, INNER = 0.42f;
  if (!IsManhole(shape)) throw std::invalid_argument("Shape " + std::string(ToText(shape)) + " is not manhole");
  static const auto make = [](int corners) {
    MeshData frame;
    for (int i = 0; i < corners; ++i) {
      const float angle = std::numbers::pi_v<float> * (2 * static_cast<float>(i) + 1) / static_cast<float>(corners);
      const float cornerFactor = corners == SQUARE_CORNERS ? std::numbers::sqrt2_v<float> : 1;
      for (const float radius : {OUTER, INNER})
        frame.Positions.push_back(Vector3(std::sin(angle), std::cos(angle), 0) * radius * cornerFactor);
      const auto a = static_cast<std::uint32_t>(2 * i), b = static_cast<std::uint32_t>(2 * (i + 1) % (2 * corners));
      frame.Indices().insert(frame.Indices().end(), {a, b, b + 1, a, b + 1, a + 1});
    }
    frame.Uv0.assign(frame.Positions.size(), Vector4(0));
    frame.RecalculateNormals();
    return std::make_shared<Mesh>(std::move(frame));
  };
  static const MeshPtr round = make(ROUND_CORNERS), square = make(SQUARE_CORNERS);
  return HasSquareProjection(shape) ? square : round;
}

TexturePtr PointsConfig::ProjectionTexture() {
  constexpr int SIDE = 64;
  constexpr float RADIUS = SIDE / 2.0f, RING_WIDTH = 6;
  static const TexturePtr texture = [] {
    Image image(SIDE, SIDE, {1, 1, 1, 0});
    for (int y = 0; y < SIDE; ++y)
      for (int x = 0; x < SIDE; ++x) {
        const float distance = std::hypot(static_cast<float>(x) + 0.5f - RADIUS, static_cast<float>(y) + 0.5f - RADIUS);
        if (distance < RADIUS) image.Set(x, y, {1, 1, 1, distance > RADIUS - RING_WIDTH ? 1 : 0.4f});
      }
    return std::make_shared<Texture>(std::move(image));
  }();
  return texture;
}

TexturePtr PointsConfig::ManholeTexture(bool isRound) {
  constexpr int SIDE = 64, BRICK_HEIGHT = 16, JOINT_WIDTH = 2, BRICK_LENGTH = 32;
  static const auto draw = [](bool isRound) {
    Image image(SIDE, SIDE, {0.78f, 0.77f, 0.75f, 1});
    for (int y = 0; y < SIDE; ++y)
      for (int x = 0; x < SIDE; ++x) {
        const int shiftedX = x + (y / BRICK_HEIGHT % 2 ? BRICK_LENGTH / 2 : 0);
        const bool isJoint = y % (isRound ? BRICK_LENGTH : BRICK_HEIGHT) < JOINT_WIDTH ||
                             (!isRound && shiftedX % BRICK_LENGTH < JOINT_WIDTH);
        if (isJoint) image.Set(x, y, {0.5f, 0.49f, 0.47f, 1});
      }
    return std::make_shared<Texture>(std::move(image), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
  };
  static const TexturePtr round = draw(true), square = draw(false);
  return isRound ? round : square;
}

}  // namespace plom
