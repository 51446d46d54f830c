/*
 * Checks that a scene converts its positions to geographic ones and back once an origin and
 * heading have been placed at a turned and displaced camera. The fixture passes the camera's pose
 * to PlaceOrigin, so each test starts with a placed scene. ReferenceFrame moves and turns the
 * scene, while LocationManager reports where the user then is and which way they face, so the
 * tests change one and read the other.
 */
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
    LocationManager = &RoutineHost->Object().Add<UserLocationManager>();
    ReferenceFrame = &RoutineHost->Object().Add<SceneReferenceFrame>(nullptr);
    ReferenceFrame->PlaceOrigin(StartLocation, 120, CameraObject->Position(), CameraObject->Euler());
  }
  // Returns how many metres the user is east and north of this location.
  Vector2 UserOffsetFrom(const GeoCoordinate& location) const {
    const GeoCoordinate userLocation = LocationManager->GetUserLocation();
    const Enu offset = GpsUtils::GeodeticToEnu(userLocation.Latitude, userLocation.Longitude, 0, location.Latitude,
                                               location.Longitude, 0);
    return {static_cast<float>(offset.East), static_cast<float>(offset.North)};
  }

  const GeoCoordinate StartLocation{69.65, 18.96};
  Ref<SceneObject> CameraObject;
  Ref<UserLocationManager> LocationManager;
  Ref<SceneReferenceFrame> ReferenceFrame;
};

TEST_F(SceneReferenceFrameTest, SceneStartsAtCamera) {
  EXPECT_LT(glm::length(UserOffsetFrom(StartLocation)), 1e-3f);
  EXPECT_NEAR(LocationManager->GetUserRotation(), 120, 1e-3);
  // PlaceOrigin declared the camera's yaw of 40° to be heading 120°, so 10 m forwards is 8.66 m
  // east and -5 m north. The pitch of 50° is left out to keep the walk level.
  CameraObject->Translate(FromEuler({0, 40, 0}) * FORWARD * 10.0f);  // the user walks 10 m forwards
  EXPECT_NEAR(UserOffsetFrom(StartLocation).x, 10 * std::sin(glm::radians(120.0f)), 0.01f);
  EXPECT_NEAR(UserOffsetFrom(StartLocation).y, 10 * std::cos(glm::radians(120.0f)), 0.01f);
}

TEST_F(SceneReferenceFrameTest, ConvertsPositionsAfterSceneIsMoved) {
  const auto checkConversion = [&](const char* situation) {
    for (const Vector3& point : {Vector3(0), Vector3(40, 3, -7), Vector3(-200, 0, 300)}) {
      // The altitude is dropped on the way back, so just x and z can be compared.
      const Vector3 convertedPoint =
          ReferenceFrame->GeoCoordinateToWorld(ReferenceFrame->WorldToGeoCoordinate(point).IgnoreAltitude());
      EXPECT_LT(glm::distance(Vector2(point.x, point.z), Vector2(convertedPoint.x, convertedPoint.z)), 0.01f)
          << situation;
    }
  };
  checkConversion("at first");
  ReferenceFrame->RotateSceneRoot(25);
  EXPECT_NEAR(LocationManager->GetUserRotation(), 145, 1e-3);
  checkConversion("rotated");
  const GeoCoordinate targetLocation(69.6505, 18.9605);
  ReferenceFrame->TranslateSceneRoot(targetLocation, false);
  EXPECT_LT(glm::length(UserOffsetFrom(targetLocation)), 0.01f);
  checkConversion("moved");
  // Turns the origin and not the camera: the heading goes from 145° to 100°.
  LocationManager->SetOriginRotation(LocationManager->GetOriginRotation() - 45);
  EXPECT_LT(glm::length(UserOffsetFrom(targetLocation)), 0.01f);  // the user's location stays the same
  EXPECT_NEAR(LocationManager->GetUserRotation(), 100, 1e-3);
}

}  // namespace
}  // namespace plom
