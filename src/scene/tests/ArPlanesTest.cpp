#include "ArPlaneDetector.h"
#include "Camera.h"
#include "PlomTest.h"
#include "Renderer.h"
#include "SpatialIntersectionDetector.h"
#include "TestAr.h"

namespace plom {
namespace {

class ArPlanesTest : public PlomTest {
 protected:
  ArPlanesTest() {
    Origin->SetPosition({10, 0, 0});
    BuildArPlanes(*Origin, ArSession);
  }
  Guid AddPlane(ArPlaneAlignment alignment, const Vector3& centre = {}) {
    ArSession->FoundPlanes.push_back(
        {Guid::New(), alignment, {centre, Quaternion(1, 0, 0, 0)}, {{1, 1}, {1, -1}, {-1, -1}, {-1, 1}}});
    ArSession->PlanesChanged.Invoke();
    return ArSession->FoundPlanes.back().Id;
  }
  std::size_t DrawnMeshCount() const { return Origin->GetAllInChildren<MeshRenderer>().size(); }

  const std::shared_ptr<TestAr> ArSession = std::make_shared<TestAr>();
  const Ref<SceneObject> Origin = SceneObject::Create("ArSessionOrigin");
  ArPlaneDetector& PlaneDetector() const { return *Origin->Get<ArPlaneDetector>(); }
};

TEST_F(ArPlanesTest, MeasuresHeightAboveLowestPlane) {
  EXPECT_TRUE(ArSession->IsPlaneDetectionEnabled);
  const auto createHit = [](ArHitKind kind, float height) {
    return ArHit{kind, {}, {{0, height, 0}, Quaternion(1, 0, 0, 0)}, 0};
  };
  EXPECT_EQ(PlaneDetector().GetSpatialHeightInPoint({10, 1, 0}), 0);
  ArSession->RayHits = {createHit(ArHitKind::PlaneWithinBoundary, 0.25f),
                        createHit(ArHitKind::PlaneWithinBoundary, -0.5f), createHit(ArHitKind::PlaneInfinite, -4)};
  for (int i = 0; i < 3; ++i)
    EXPECT_FLOAT_EQ(PlaneDetector().GetSpatialHeightInPoint({10, 1, 0}), 1.5f);  // from the floor, not from the table
  EXPECT_EQ(Rig.LogCount("Autodetected height"), 1);

  const std::pair<float, bool> heights[]{{0, false}, {0.05f, false}, {0.051f, true}, {2.499f, true}, {2.5f, false}};
  for (const auto& [height, isAcceptable] : heights)
    EXPECT_EQ(IArPlaneDetector::IsSpatialHeightAcceptable(height), isAcceptable) << height;
  EXPECT_EQ(ExceptionMessageOf([] { ArPlaneDetector(nullptr); }), "[ARPlaneDetector]: ARPlaneManager can`t be null");
}

TEST_F(ArPlanesTest, FindsPlaneNearestToUser) {
  const auto camera = SceneObject::Create("Camera");
  camera->SetTag("MainCamera");
  camera->Add<Camera>();
  EXPECT_FALSE(PlaneDetector().GetClosestToUserTrackedPlane());
  const Guid distantPlaneId = AddPlane(ArPlaneAlignment::HorizontalUp),
             nearPlaneId = AddPlane(ArPlaneAlignment::HorizontalUp, {-9, 0, 0});
  EXPECT_EQ(PlaneDetector().GetClosestToUserTrackedPlane()->Id, nearPlaneId);
  camera->SetPosition({10, 1, 0});
  EXPECT_EQ(PlaneDetector().GetClosestToUserTrackedPlane()->Id, distantPlaneId);
}

TEST_F(ArPlanesTest, VerticalPlanesCanBeHidden) {
  AddPlane(ArPlaneAlignment::HorizontalUp);
  const Guid wallId = AddPlane(ArPlaneAlignment::Vertical);
  EXPECT_FALSE(PlaneDetector().IsPlanesVisible());
  EXPECT_EQ(DrawnMeshCount(), 0u);
  PlaneDetector().VizualizePlanes();
  EXPECT_EQ(DrawnMeshCount(), 2u);
  PlaneDetector().DisableVerticalPlanesVisualization();
  AddPlane(ArPlaneAlignment::Vertical);  // planes that are found later are hidden, too
  EXPECT_EQ(DrawnMeshCount(), 1u);
  PlaneDetector().EnableVerticalPlanesVisualization();
  EXPECT_EQ(DrawnMeshCount(), 3u);
  std::erase_if(ArSession->FoundPlanes, [&](const ArPlane& plane) { return plane.Id == wallId; });
  ArSession->PlanesChanged.Invoke();
  Rig.RunFrames();
  EXPECT_EQ(DrawnMeshCount(), 2u);
  PlaneDetector().HidePlanes();
  EXPECT_EQ(DrawnMeshCount(), 0u);
}

TEST_F(ArPlanesTest, ShowsPointCloudOnRequest) {
  const auto camera = SceneObject::Create("Camera");
  camera->SetTag("MainCamera");
  camera->Add<Camera>();
  auto& intersectionDetector = *Origin->Get<SpatialIntersectionDetector>();
  ArSession->FoundPointClouds = {{Guid::New(), {{0, 0, 1}, {0, 0, 2}}}};
  Rig.RunFrames();
  EXPECT_EQ(DrawnMeshCount(), 0u);
  intersectionDetector.StartIntersectionVisualization();
  Rig.RunFrames();
  ASSERT_EQ(DrawnMeshCount(), 1u);
  EXPECT_EQ(Origin->GetInChildren<MeshRenderer>()->SharedMesh()->Data().Positions.size(), 8u);
  intersectionDetector.StopIntersectionVisualization();
  EXPECT_EQ(DrawnMeshCount(), 0u);
}

}  // namespace
}  // namespace plom
