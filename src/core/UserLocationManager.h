// Computes the user's location on Earth from the main camera's position in the scene.
#pragma once

#include "Component.h"
#include "ISceneRootPose.h"
#include "IUserLocationManager.h"

namespace plom {

class UserLocationManager : public Component, public IUserLocationManager {
 public:
  // Sets the source of the scene's pose. Only GetUserHeight() and SetUserHeight() work before this call.
  void Init(ISceneRootPose* sceneManager);

  GeoCoordinate GetLocation(const Vector3& worldPosition) const {
    return _sceneManager->WorldToGeoCoordinate(worldPosition);
  }

  GeoCoordinate GetUserLocation() const override;
  GeoCoordinate GetOriginLocation() const override { return _sceneManager->GetOrigin(); }
  void UpdateOriginLocation(const GeoCoordinate& originLocation) override { _sceneManager->SetOrigin(originLocation); }
  double GetUserRotation() const override;
  double GetOriginRotation() const override { return -_sceneManager->GetSceneRootRotation(); }
  void SetOriginRotation(double degrees) override;
  float GetUserHeight() const override { return _userHeight; }
  void SetUserHeight(float metres) override;

 private:
  Ref<ISceneRootPose> _sceneManager;
  float _userHeight = 1.2f;
};

}  // namespace plom
