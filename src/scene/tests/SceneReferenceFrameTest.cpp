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
    CameraObject = SceneObject::Create("Camera");
    CameraObject->SetTag("MainCamera");
    CameraObject->Add<Camera>();
    CameraObject->SetPosition({3, 1.5f, -2});
    CameraObject->SetEuler({50, 40, 0});
    User = &Owner->Object().Add<UserLocationManager>();
    Frame = &Owner->Object().Add<SceneReferenceFrame>(nullptr);
    Frame->ResetOrigin(Start, 120, CameraObject->Position(), CameraObject->Euler());
  }
  // Returns how many metres the user is east and north of this location.
  Vector2 OffsetFrom(const GeoCoordinate& location) const {
    const GeoCoordinate user = User->GetUserLocation();
    const Enu offset =
        GpsUtils::GeodeticToEnu(user.Latitude, user.Longitude, 0, location.Latitude, location.Longitude, 0);
    return {static_cast<float>(offset.East), static_cast<float>(offset.North)};
  }

  const GeoCoordinate Start{69.65, 18.96};
  Ref<SceneObject> CameraObject;
  Ref<UserLocationManager> User;
  Ref<SceneReferenceFrame> Frame;
};

TEST_F(SceneReferenceFrameTest, SceneStartsAtCamera) {
  EXPECT_LT(glm::length(OffsetFrom(Start)), 1e-3f);
  EXPECT_NEAR(User->GetUserRotation(), 120, 1e-3);
  CameraObject->Translate(FromEuler({0, 40, 0}) * FORWARD * 10.0f);  // the user walks 10 m forwards
  EXPECT_NEAR(OffsetFrom(Start).x, 10 * std::sin(glm::radians(120.0f)), 0.01f);
  EXPECT_NEAR(OffsetFrom(Start).y, 10 * std::cos(glm::radians(120.0f)), 0.01f);
}

TEST_F(SceneReferenceFrameTest, PositionConversionWorksAfterEachMove) {
  const auto check = [&](const char* when) {
    for (const Vector3& point : {Vector3(0), Vector3(40, 3, -7), Vector3(-200, 0, 300)}) {
      const Vector3 result = Frame->GeoCoordinateToWorld(Frame->WorldToGeoCoordinate(point).IgnoreAltitude());
      EXPECT_LT(glm::distance(Vector2(point.x, point.z), Vector2(result.x, result.z)), 0.01f) << when;
    }
  };
  check("at first");
  Frame->RotateSceneRoot(25);
  EXPECT_NEAR(User->GetUserRotation(), 145, 1e-3);
  check("rotated");
  const GeoCoordinate target(69.6505, 18.9605);
  Frame->TranslateSceneRoot(target, false);
  EXPECT_LT(glm::length(OffsetFrom(target)), 0.01f);
  check("moved");
  User->SetOriginRotation(User->GetOriginRotation() - 45);
  EXPECT_LT(glm::length(OffsetFrom(target)), 0.01f);  // the user's location stays the same
  EXPECT_NEAR(User->GetUserRotation(), 100, 1e-3);
}

}  // namespace
}  // namespace plom
