#include "Camera.h"
#include "GpsUtils.h"
#include "PlomTest.h"
#include "SceneReferenceFrame.h"
#include "UserLocationManager.h"

namespace plom {
namespace {

class SceneReferenceFrameTest : public PlomTest {
 protected:
  SceneReferenceFrameTest() {
    Eye = SceneObject::Create("Eye");
    Eye->SetTag("MainCamera");
    Eye->Add<Camera>();
    Eye->SetPosition({3, 1.5f, -2});
    Eye->SetEuler({50, 40, 0});
    User = &Owner->Object().Add<UserLocationManager>();
    Frame = &Owner->Object().Add<SceneReferenceFrame>(nullptr);
    Frame->ResetOrigin(Start, 120, Eye->Position(), Eye->Euler());
  }
  // Metres of the user east and north of a place.
  Vector2 From(const GeoCoordinate& place) const {
    const GeoCoordinate user = User->GetUserLocation();
    const Enu way = GpsUtils::GeodeticToEnu(user.Latitude, user.Longitude, 0, place.Latitude, place.Longitude, 0);
    return {static_cast<float>(way.East), static_cast<float>(way.North)};
  }

  const GeoCoordinate Start{69.65, 18.96};
  Ref<SceneObject> Eye;
  Ref<UserLocationManager> User;
  Ref<SceneReferenceFrame> Frame;
};

TEST_F(SceneReferenceFrameTest, TheSceneBeginsWhereTheCameraStood) {
  EXPECT_LT(glm::length(From(Start)), 1e-3f);
  EXPECT_NEAR(User->GetUserRotation(), 120, 1e-3);
  Eye->Translate(FromEuler({0, 40, 0}) * FORWARD * 10.0f);  // ahead
  EXPECT_NEAR(From(Start).x, 10 * std::sin(glm::radians(120.0f)), 0.01f);
  EXPECT_NEAR(From(Start).y, 10 * std::cos(glm::radians(120.0f)), 0.01f);
}

TEST_F(SceneReferenceFrameTest, PointsAndPlacesLeadToEachOtherHoweverTheSceneIsMoved) {
  const auto check = [&](const char* when) {
    for (const Vector3& point : {Vector3(0), Vector3(40, 3, -7), Vector3(-200, 0, 300)}) {
      const Vector3 back = Frame->PointOf(Frame->WorldToGeoCoordinate(point).IgnoreAltitude());
      EXPECT_LT(glm::distance(Vector2(point.x, point.z), Vector2(back.x, back.z)), 0.01f) << when;
    }
  };
  check("at first");
  Frame->RotateSceneRoot(25);
  EXPECT_NEAR(User->GetUserRotation(), 145, 1e-3);
  check("turned");
  const GeoCoordinate there(69.6505, 18.9605);
  Frame->TranslateSceneRoot(there, false);
  EXPECT_LT(glm::length(From(there)), 0.01f);
  check("moved");
  User->SetOriginRotation(User->GetOriginRotation() - 45);
  EXPECT_LT(glm::length(From(there)), 0.01f);  // the user stays where he is
  EXPECT_NEAR(User->GetUserRotation(), 100, 1e-3);
}

}  // namespace
}  // namespace plom
