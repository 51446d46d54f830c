#include "UserLocationManager.h"

#include "SceneExtensions.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr float MAX_USER_HEIGHT = 20;  // metres; heights are limited to -20…20
constexpr double FULL_TURN = 360;      // degrees

}  // namespace

void UserLocationManager::Init(ISceneRootPose* sceneManager) {
  ThrowIfEmpty(sceneManager, "sceneManager");
  _sceneManager = sceneManager;
}

GeoCoordinate UserLocationManager::GetUserLocation() const { return GetLocation(MainCamera().Position()); }

double UserLocationManager::GetUserRotation() const {
  return std::fmod(GetOriginRotation() + FULL_TURN + MainCamera().Heading(), FULL_TURN);
}

void UserLocationManager::SetOriginRotation(double degrees) {
  _sceneManager->RotateSceneRootAround(MainCamera().Position(), UP, static_cast<float>(GetOriginRotation() - degrees));
}

void UserLocationManager::SetUserHeight(float metres) {
  _userHeight = std::clamp(metres, -MAX_USER_HEIGHT, MAX_USER_HEIGHT);
}

}  // namespace plom
