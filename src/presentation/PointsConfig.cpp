#include "PointsConfig.h"

#include <numbers>

#include "MeshPart.h"
#include "PlacemarkLoader.h"
#include "Rays.h"
#include "Renderer.h"
#include "Solids.h"

namespace plom {
namespace {

constexpr int ROUND = 32;  // corners that look like a circle
constexpr int SQUARE = 4;
constexpr float SHAFT = -1.5f;
constexpr float GOLDEN = std::numbers::phi_v<float>;

// Corners of (±a, ±b, ±c) for all signs.
void AddMirrored(std::vector<Vector3>& points, const Vector3& corner) {
  for (const float x : {-corner.x, corner.x})
    for (const float y : {-corner.y, corner.y})
      for (const float z : {-corner.z, corner.z}) points.emplace_back(x, y, z);
}

MeshData Icosahedron() {
  std::vector<Vector3> points;
  for (const Vector3& corner : {Vector3(0, 1, GOLDEN), Vector3(1, GOLDEN, 0), Vector3(GOLDEN, 0, 1)})
    AddMirrored(points, corner);
  return ConvexSolid(points);
}

MeshData Dodecahedron() {
  std::vector<Vector3> points;
  for (const Vector3& corner : {Vector3(1, 1, 1), Vector3(0, 1 / GOLDEN, GOLDEN), Vector3(1 / GOLDEN, GOLDEN, 0),
                                Vector3(GOLDEN, 0, 1 / GOLDEN)})
    AddMirrored(points, corner);
  return ConvexSolid(points);
}

MeshData Ball(float fromDegrees) {
  constexpr int BELTS = 16;
  std::vector<SolidRing> rings;
  for (int i = 0; i <= BELTS; ++i) {
    const float angle = glm::radians(std::lerp(fromDegrees, 90.0f, static_cast<float>(i) / BELTS));
    rings.push_back({std::max(std::cos(angle), 0.0f) / 2, std::sin(angle) / 2});
  }
  return SolidFromRings(rings, ROUND);
}

MeshData Make(Point3DShape shape) {
  const auto turned = [](std::vector<SolidRing> rings, int corners) {
    return FilledUnitBox(SolidFromRings(rings, corners));
  };
  const auto shaft = [](std::vector<SolidRing> rings, int corners) { return SolidFromRings(rings, corners); };
  const auto joined = [](const MeshData& upper, const MeshData& lower) { return MergeMeshes({upper, lower}); };
  constexpr float RIM = -0.12f;  // how deep a cover's frame reaches
  switch (shape) {
    case Point3DShape::Cylinder: return turned({{0.5f, 0}, {0.5f, 1}}, ROUND);
    case Point3DShape::Rectangle:
    case Point3DShape::SquarePrism: return turned({{0.5f, 0}, {0.5f, 1}}, SQUARE);
    case Point3DShape::Cuboid: return turned({{0.45f, 0}, {0.5f, 0.05f}, {0.5f, 0.95f}, {0.45f, 1}}, SQUARE);
    case Point3DShape::Sphere: return FilledUnitBox(Ball(-90));
    case Point3DShape::HalfSphere: return FilledUnitBox(Ball(0));
    case Point3DShape::TriangularPyramid: return turned({{0.5f, 0}, {0, 1}}, 3);
    case Point3DShape::SquarePyramid: return turned({{0.5f, 0}, {0, 1}}, SQUARE);
    case Point3DShape::Cone: return turned({{0.5f, 0}, {0, 1}}, ROUND);
    case Point3DShape::TriangularPrism: return turned({{0.5f, 0}, {0.5f, 1}}, 3);
    case Point3DShape::HexagonPrism: return turned({{0.5f, 0}, {0.5f, 1}}, 6);
    case Point3DShape::Rhombus: {  // its long diagonal is that of the box
      std::vector<Vector3> corners;
      for (const float y : {0.0f, 1.0f})
        corners.insert(corners.end(), {{0.5f, y, 0.5f}, {-0.5f, y, -0.5f}, {0.2f, y, -0.2f}, {-0.2f, y, 0.2f}});
      return ConvexSolid(corners);
    }
    case Point3DShape::Diamond: return turned({{0, 0}, {0.5f, 0.65f}, {0.3f, 1}}, 8);
    case Point3DShape::Dodecahedron: return FilledUnitBox(Dodecahedron());
    case Point3DShape::Icosahedron: return FilledUnitBox(Icosahedron());

    case Point3DShape::ManholeSymmetricType1:
      return shaft({{0.5f, SHAFT}, {0.5f, -0.7f}, {0.3f, -0.25f}, {0.3f, 0}}, ROUND);
    case Point3DShape::ManholeSymmetricType2: return shaft({{0.5f, SHAFT}, {0.3f, 0}}, ROUND);
    case Point3DShape::ManholeAsymmetricType1:
      return shaft({{0.5f, SHAFT}, {0.5f, -0.7f}, {0.3f, -0.25f, 0.2f}, {0.3f, 0, 0.2f}}, ROUND);
    case Point3DShape::ManholeAsymmetricType2: return shaft({{0.5f, SHAFT}, {0.3f, 0, 0.2f}}, ROUND);
    case Point3DShape::ManholeRoundType1: return shaft({{0.42f, SHAFT}, {0.42f, RIM}, {0.5f, RIM}, {0.5f, 0}}, ROUND);
    case Point3DShape::ManholeRoundType2:
      return shaft({{0.5f, SHAFT}, {0.5f, -0.6f}, {0.35f, -0.6f}, {0.35f, 0}}, ROUND);
    case Point3DShape::ManholeRoundType3:
      return joined(shaft({{0.35f, -0.6f}, {0.35f, 0}}, ROUND), shaft({{0.5f, SHAFT}, {0.5f, -0.6f}}, SQUARE));
    case Point3DShape::ManholeSquareType1: return shaft({{0.42f, SHAFT}, {0.42f, RIM}, {0.5f, RIM}, {0.5f, 0}}, SQUARE);
    case Point3DShape::ManholeSquareType2:
      return shaft({{0.5f, SHAFT}, {0.5f, -0.6f}, {0.35f, -0.6f}, {0.35f, 0}}, SQUARE);
    case Point3DShape::ManholeSquareType3:
      return joined(shaft({{0.5f, -0.6f}, {0.5f, 0}}, SQUARE), shaft({{0.4f, SHAFT}, {0.4f, -0.6f}}, ROUND));
    case Point3DShape::ManholeSquareType4:
      return joined(shaft({{0.5f, RIM}, {0.5f, 0}}, SQUARE), shaft({{0.5f, SHAFT}, {0.5f, RIM}}, ROUND));
    case Point3DShape::ManholeCylinderType1: return shaft({{0.5f, SHAFT}, {0.5f, 0}}, ROUND);
    case Point3DShape::ManholeCylinderType2:
      return joined(shaft({{0.5f, -1}, {0.5f, 0}}, ROUND), shaft({{0.5f, SHAFT}, {0.5f, -1}}, SQUARE));
    case Point3DShape::ManholeBoxType1: return shaft({{0.5f, SHAFT}, {0.5f, 0}}, SQUARE);
    default: throw std::invalid_argument("There is no point object of the shape " + std::string(ToText(shape)) + ".");
  }
}

bool IsSquareBelow(Point3DShape manhole) {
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

// Goes on as wide as the shaft is at its bottom.
MeshPtr MakeLowerPart(Point3DShape manhole) {
  float radius = 0;
  for (const Vector3& place : PointsConfig::ShapeMesh(manhole)->Data().Positions)
    if (place.y == SHAFT) radius = std::max(radius, place.x);
  return std::make_shared<Mesh>(
      SolidFromRings({{radius, SHAFT}, {radius, 0}}, IsSquareBelow(manhole) ? SQUARE : ROUND));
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
  if (!mesh) mesh = std::make_shared<Mesh>(Make(shape));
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
  static const MeshPtr round = make(ROUND), square = make(SQUARE);
  return CreateShape("Cover", isRound ? round : square);
}

MeshPtr PointsConfig::GetManholeProjection(Point3DShape shape) {
  constexpr float OUTER = 0.5f, INNER = 0.42f;
  if (!IsManhole(shape)) throw std::invalid_argument("Shape " + std::string(ToText(shape)) + " is not manhole");
  static const auto make = [](int corners) {
    MeshData frame;
    for (int i = 0; i < corners; ++i) {
      const float turn = std::numbers::pi_v<float> * (2 * static_cast<float>(i) + 1) / static_cast<float>(corners);
      const float reach = corners == SQUARE ? std::numbers::sqrt2_v<float> : 1;
      for (const float radius : {OUTER, INNER})
        frame.Positions.push_back(Vector3(std::sin(turn), std::cos(turn), 0) * radius * reach);
      const auto a = static_cast<std::uint32_t>(2 * i), b = static_cast<std::uint32_t>(2 * (i + 1) % (2 * corners));
      frame.Indices().insert(frame.Indices().end(), {a, b, b + 1, a, b + 1, a + 1});
    }
    frame.Uv0.assign(frame.Positions.size(), Vector4(0));
    frame.RecalculateNormals();
    return std::make_shared<Mesh>(std::move(frame));
  };
  static const MeshPtr round = make(ROUND), square = make(SQUARE);
  return HasSquareProjection(shape) ? square : round;
}

TexturePtr PointsConfig::ProjectionTexture() {
  constexpr int SIDE = 64;
  constexpr float RADIUS = SIDE / 2.0f, RING = 6;
  static const TexturePtr texture = [] {
    Image image(SIDE, SIDE, {1, 1, 1, 0});
    for (int y = 0; y < SIDE; ++y)
      for (int x = 0; x < SIDE; ++x) {
        const float away = std::hypot(static_cast<float>(x) + 0.5f - RADIUS, static_cast<float>(y) + 0.5f - RADIUS);
        if (away < RADIUS) image.Set(x, y, {1, 1, 1, away > RADIUS - RING ? 1 : 0.4f});
      }
    return std::make_shared<Texture>(std::move(image));
  }();
  return texture;
}

TexturePtr PointsConfig::ManholeTexture(bool isRound) {
  constexpr int SIDE = 64, COURSE = 16, JOINT = 2, BRICK = 32;
  static const auto draw = [](bool isRound) {
    Image image(SIDE, SIDE, {0.78f, 0.77f, 0.75f, 1});
    for (int y = 0; y < SIDE; ++y)
      for (int x = 0; x < SIDE; ++x) {
        const int shifted = x + (y / COURSE % 2 ? BRICK / 2 : 0);
        const bool isJoint = y % (isRound ? BRICK : COURSE) < JOINT || (!isRound && shifted % BRICK < JOINT);
        if (isJoint) image.Set(x, y, {0.5f, 0.49f, 0.47f, 1});
      }
    return std::make_shared<Texture>(std::move(image), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
  };
  static const TexturePtr round = draw(true), square = draw(false);
  return isRound ? round : square;
}

}  // namespace plom
