#include "UserLocationManager.h"

#include "ExpectGiven.h"
#include "GpsUtils.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

constexpr float FARTHEST_USER_HEIGHT = 20;  // metres, up and down
constexpr double FULL_TURN = 360;           // degrees

}  // namespace

void UserLocationManager::Init(ISceneRootPose* sceneManager) {
  ExpectGiven(sceneManager, "sceneManager");
  _sceneManager = sceneManager;
}

GeoCoordinate UserLocationManager::GetLocation(const Vector3& worldPosition) const {
  const Vector3 offset = worldPosition - _sceneManager->GetSceneRootPosition();
  const float rootYaw = ToEuler(_sceneManager->GetSceneRootGlobalRotation()).y;
  const Vector3 local = FromEuler({0, -rootYaw, 0}) * offset;
  const Geodetic place =
      GpsUtils::EnuToGeodetic({local.x, local.z, 0}, _originLocation.Latitude, _originLocation.Longitude, 0);
  return {place.Latitude, place.Longitude, _originLocation.Altitude};
}

GeoCoordinate UserLocationManager::GetUserLocation() const { return GetLocation(MainCamera().Position()); }

double UserLocationManager::GetUserRotation() const {
  return std::fmod(_originRotation + FULL_TURN + MainCamera().Heading(), FULL_TURN);
}

void UserLocationManager::SetUserHeight(float metres) {
  _userHeight = std::clamp(metres, -FARTHEST_USER_HEIGHT, FARTHEST_USER_HEIGHT);
}

}  // namespace plom
