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
    BuildArPlanes(*Origin, Session);
  }
  Guid Find(ArPlaneAlignment alignment, const Vector3& centre = {}) {
    Session->Found.push_back(
        {Guid::New(), alignment, {centre, Quaternion(1, 0, 0, 0)}, {{1, 1}, {1, -1}, {-1, -1}, {-1, 1}}});
    Session->PlanesChanged.Invoke();
    return Session->Found.back().Id;
  }
  std::size_t Drawn() const { return Origin->GetAllInChildren<MeshRenderer>().size(); }

  const std::shared_ptr<TestAr> Session = std::make_shared<TestAr>();
  const Ref<SceneObject> Origin = SceneObject::Create("ArSessionOrigin");
  ArPlaneDetector& Planes() const { return *Origin->Get<ArPlaneDetector>(); }
};

TEST_F(ArPlanesTest, HeightsCountFromTheLowestPlaneBelow) {
  EXPECT_TRUE(Session->FindsPlanes);
  const auto hit = [](ArHitKind kind, float height) {
    return ArHit{kind, {}, {{0, height, 0}, Quaternion(1, 0, 0, 0)}, 0};
  };
  EXPECT_EQ(Planes().GetSpatialHeightInPoint({10, 1, 0}), 0);
  Session->Hits = {hit(ArHitKind::PlaneWithinBoundary, 0.25f), hit(ArHitKind::PlaneWithinBoundary, -0.5f),
                   hit(ArHitKind::PlaneInfinite, -4)};
  for (int i = 0; i < 3; ++i)
    EXPECT_FLOAT_EQ(Planes().GetSpatialHeightInPoint({10, 1, 0}), 1.5f);  // not from the table
  EXPECT_EQ(Rig.LogCount("Autodetected height"), 1);

  const std::pair<float, bool> heights[]{{0, false}, {0.05f, false}, {0.051f, true}, {2.499f, true}, {2.5f, false}};
  for (const auto& [height, isAcceptable] : heights)
    EXPECT_EQ(IArPlaneDetector::IsSpatialHeightAcceptable(height), isAcceptable) << height;
  EXPECT_EQ(FailureOf([] { ArPlaneDetector(nullptr); }), "[ARPlaneDetector]: ARPlaneManager can`t be null");
}

TEST_F(ArPlanesTest, TheNearestPlaneIsThatOfTheUser) {
  const auto eye = SceneObject::Create("Eye");
  eye->SetTag("MainCamera");
  eye->Add<Camera>();
  EXPECT_FALSE(Planes().GetClosestToUserTrackedPlane());
  const Guid far = Find(ArPlaneAlignment::HorizontalUp), near = Find(ArPlaneAlignment::HorizontalUp, {-9, 0, 0});
  EXPECT_EQ(Planes().GetClosestToUserTrackedPlane()->Id, near);
  eye->SetPosition({10, 1, 0});
  EXPECT_EQ(Planes().GetClosestToUserTrackedPlane()->Id, far);
}

TEST_F(ArPlanesTest, PlanesAreDrawnOnRequestAndWallsByThemselves) {
  Find(ArPlaneAlignment::HorizontalUp);
  const Guid wall = Find(ArPlaneAlignment::Vertical);
  EXPECT_FALSE(Planes().IsPlanesVisible());
  EXPECT_EQ(Drawn(), 0u);
  Planes().VizualizePlanes();
  EXPECT_EQ(Drawn(), 2u);
  Planes().DisableVerticalPlanesVisualization();
  Find(ArPlaneAlignment::Vertical);  // later ones, too
  EXPECT_EQ(Drawn(), 1u);
  Planes().EnableVerticalPlanesVisualization();
  EXPECT_EQ(Drawn(), 3u);
  std::erase_if(Session->Found, [&](const ArPlane& plane) { return plane.Id == wall; });
  Session->PlanesChanged.Invoke();
  Rig.RunFrames();
  EXPECT_EQ(Drawn(), 2u);
  Planes().HidePlanes();
  EXPECT_EQ(Drawn(), 0u);
}

TEST_F(ArPlanesTest, PointsAreShownWhileSomebodyAsksForThem) {
  const auto eye = SceneObject::Create("Eye");
  eye->SetTag("MainCamera");
  eye->Add<Camera>();
  auto& points = *Origin->Get<SpatialIntersectionDetector>();
  Session->Clouds = {{Guid::New(), {{0, 0, 1}, {0, 0, 2}}}};
  Rig.RunFrames();
  EXPECT_EQ(Drawn(), 0u);
  points.StartIntersectionVisualization();
  Rig.RunFrames();
  ASSERT_EQ(Drawn(), 1u);
  EXPECT_EQ(Origin->GetInChildren<MeshRenderer>()->SharedMesh()->Data().Positions.size(), 8u);
  points.StopIntersectionVisualization();
  EXPECT_EQ(Drawn(), 0u);
}

}  // namespace
}  // namespace plom
