/*
 * Point objects, manholes and their pictures are built from view models and then measured by their
 * bounds, scales and vertex counts. The fixture supplies a scene, one material and a container
 * that receives the created parts. Many checks are about fallbacks: some unsuitable input must
 * throw, while unknown picture names and unreadable angles must give a default.
 */
#include <gmock/gmock.h>

#include "Graphics.h"
#include "MeshLibraryProvider.h"
#include "ObsoleteManholeBuilder.h"
#include "PointBuilder.h"
#include "PointLoaders.h"
#include "Renderer.h"
#include "SceneExtensions.h"
#include "TestRig.h"

namespace plom {
namespace {

class PointsTest : public ::testing::Test {
 protected:
  TestRig Rig;
  const MaterialPtr TestMaterial = std::make_shared<Material>();
  const Ref<SceneObject> Container = SceneObject::Create("Container");
};

TEST_F(PointsTest, ShapeMeshesHaveStandardSize) {
  int shapeCount = 0;
  // Walks through the enum by number, so it relies on values without gaps from 0 to
  // ManholeBoxType1.
  for (int i = 0; i <= static_cast<int>(Point3DShape::ManholeBoxType1); ++i) {
    const auto shape = static_cast<Point3DShape>(i);
    SCOPED_TRACE(ToText(shape));
    // These two kinds have no single mesh; ObsoleteManholeBuilder puts them together from parts,
    // as tested further below.
    if (shape == Point3DShape::ManholeSymmetric || shape == Point3DShape::ManholeAsymmetric) {
      EXPECT_THROW(PointsConfig::ShapeMesh(shape), std::invalid_argument);
      continue;
    }
    const MeshPtr mesh = PointsConfig::ShapeMesh(shape);
    const Bounds bounds = mesh->LocalBounds();
    const bool isManhole = PointsConfig::IsManhole(shape);
    // Manholes hang below their origin, from -1.5 to 0, while other shapes stand on it, from 0 to
    // 1. Code that scales or places the meshes depends on this.
    EXPECT_NEAR(bounds.Minimum.y, isManhole ? -1.5f : 0, 1e-4f);
    EXPECT_NEAR(bounds.Maximum.y, isManhole ? 0 : 1, 1e-4f);
    EXPECT_NEAR(bounds.Size().x, 1, 1e-3f);

    // The faces point outwards if the sum of their signed volumes is positive.
    float volume = 0;
    const MeshData& meshData = mesh->Data();
    // Each triangle forms a tetrahedron with the origin, whose signed volume is a sixth of the
    // triple product. Positions are read in threes without the indices, so the meshes must not
    // share vertices between triangles.
    for (std::size_t j = 0; j + 2 < meshData.Positions.size(); j += 3)
      volume += glm::dot(meshData.Positions[j], glm::cross(meshData.Positions[j + 1], meshData.Positions[j + 2])) / 6;
    EXPECT_GT(volume, 0.1f);
    ++shapeCount;
  }
  // Fails when a shape is added or removed within the range, as a reminder to look at the
  // expectations above.
  EXPECT_EQ(shapeCount, 29);
}

TEST_F(PointsTest, CreatesPointsWithConnectorAndInnerSymbol) {
  ObjectPointDataViewModel pointData;
  pointData.BoundingBoxShape = Point3DShape::Cylinder;
  pointData.UndergroundConnectorDepth = 2;
  pointData.EnclosedShape = "valve";
  const PointParts parts = PointBuilder::CreatePoint(pointData, *Container, TestMaterial, 1);
  // No size is given in the data, so the body gets the default of 0.3.
  EXPECT_EQ(parts.Body->LocalScale(), Vector3(0.3f));
  const Bounds connector = GetObjectBounds(*parts.LowerPart);
  // The connector hangs from the container's origin down to the depth of 2 given above.
  EXPECT_NEAR(connector.Minimum.y, -2, 1e-4f);
  EXPECT_NEAR(connector.Maximum.y, 0, 1e-4f);
  const Bounds symbol = GetObjectBounds(*Container->FindChild("valve"));
  EXPECT_TRUE(NearlyEqual(symbol.Centre(), GetObjectBounds(*parts.Body).Centre()));
  // The length is the diagonal of the symbol's box: 0.3 / 2.5 = 0.12, so the symbol fits inside
  // the body whatever its proportions are.
  EXPECT_NEAR(glm::length(symbol.Size()), 0.3f / 2.5f, 1e-3f);

  // Names with path parts must fail just like an unknown name, even the one that ends in a valid
  // symbol name.
  for (const char* name : {"unknown", "../Meshes/valve", "/etc/passwd"}) {
    pointData.EnclosedShape = name;
    EXPECT_THROW(PointBuilder::CreatePoint(pointData, *Container, TestMaterial, 1), std::invalid_argument) << name;
  }
}

TEST_F(PointsTest, LongManholesHaveLowerPart) {
  const struct {
    double Height;
    float LowestHeight, HighestHeight;
  } cases[]{{-1, -1.5f, 0}, {-3, -3, 0}, {2, 0, 2}};
  for (const auto& [manholeHeight, lowestHeight, highestHeight] : cases) {
    SCOPED_TRACE(manholeHeight);
    ObjectPointDataViewModel manholeData;
    manholeData.BoundingBoxShape = Point3DShape::ManholeRoundType1;
    manholeData.BoundingBoxHeight = manholeHeight;
    const auto container = SceneObject::Create("Manhole");
    PointBuilder::CreateManhole(manholeData, *container, TestMaterial, 1);
    EXPECT_NEAR(GetObjectBounds(*container).Minimum.y, lowestHeight, 1e-3f);
    EXPECT_NEAR(GetObjectBounds(*container).Maximum.y, highestHeight, 1e-3f);
  }

  const struct {
    Point3DShape Shape;
    float Altitude, LowerPartHeight;  // in metres; LowerPartHeight is 0 if there is no lower part
  } olderKinds[]{{Point3DShape::ManholeSymmetric, 0.3f, 0},
                 {Point3DShape::ManholeSymmetric, 1.3f, 0.8f},
                 {Point3DShape::ManholeAsymmetric, -1.3f, -0.8f},
                 {Point3DShape::Cylinder, -2, 0}};
  for (const auto& [shape, altitude, lowerPartHeight] : olderKinds) {
    ManholePointDataViewModel manholeData;
    manholeData.Shape = shape;
    const ManholeParts parts = ObsoleteManholeBuilder::Build(manholeData, TestMaterial, altitude, 1);
    EXPECT_EQ(static_cast<bool>(parts.LowerPart), lowerPartHeight != 0) << altitude;
    if (parts.LowerPart) {
      EXPECT_NEAR(parts.LowerPart->LocalScale().y, lowerPartHeight, 1e-5f);
    }
  }
  ManholePointDataViewModel coneData;
  coneData.Shape = Point3DShape::Cone;
  // A cone is not a manhole shape, so there is no entry to build it from.
  EXPECT_THROW(ObsoleteManholeBuilder::Build(coneData, TestMaterial, 1, 1), std::out_of_range);
}

TEST_F(PointsTest, UnknownMeshNamesGiveDefaultPicture) {
  const TexturePtr defaultPicture = MeshLibraryProvider::DefaultMeshSprite();
  // Stops the test here if the picture is missing; otherwise two null pointers would compare equal
  // below.
  ASSERT_TRUE(defaultPicture);
  for (const char* name : {"unknown", "../../MeshLibrary/Images/valve", ""})
    EXPECT_EQ(MeshLibraryProvider::GetMeshSpriteTemplate(name), defaultPicture) << name;
  // Every mesh file needs a picture of its own under the same name without the extension, so
  // adding a mesh alone makes this fail.
  for (const auto& mesh : std::filesystem::directory_iterator(ResourceFolder() / "MeshLibrary" / "Meshes"))
    EXPECT_NE(MeshLibraryProvider::GetMeshSpriteTemplate(mesh.path().stem().string()), defaultPicture) << mesh.path();
}

TEST_F(PointsTest, ManholeMarkHasShapeOfCover) {
  const auto markVertexCount = [](Point3DShape shape) {
    return PointsConfig::GetManholeProjection(shape)->Data().Positions.size();
  };
  EXPECT_EQ(markVertexCount(Point3DShape::ManholeSquareType3), 8u);  // a square cover: four outer, four inner vertices
  EXPECT_GT(markVertexCount(Point3DShape::ManholeBoxType1), 8u);     // a square shaft with a round cover
}

TEST_F(PointsTest, LateralsHaveTheRecordedDirection) {
  const struct {
    const char* Name;
    const char* Angle;
    float Degrees;
  } cases[]{
      {"angle", "90", 90}, {"angle", "12.5", 12.5f}, {"angle", "north", 0}, {"angle", "NaN", 0}, {"Slope", "3", 0}};
  for (const auto& [name, angle, degrees] : cases) {
    const auto lateralData = std::make_shared<CustomPointDataViewModel>();
    lateralData->DynamicProperties.emplace_back(name, angle);
    PlacemarkBaseDataViewModel placemark;
    placemark.ObjectTypeData = lateralData;
    // The exact comparison also catches a NaN that was parsed as a number, since NaN is not equal
    // to 0. A property with another name, such as "Slope", is ignored.
    EXPECT_EQ(LateralObjectLoader::GetDirectionAngle(placemark), degrees) << name << " " << angle;
  }
}

}  // namespace
}  // namespace plom
