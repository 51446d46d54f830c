// Ties the scene to the Earth: the scene root stands for the origin coordinate.
#pragma once

#include "Component.h"
#include "ISceneRootPose.h"
#include "IUserLocationManager.h"

namespace plom {

class UserLocationManager : public Component, public IUserLocationManager {
 public:
  // Before any conversion.
  void Init(ISceneRootPose* sceneManager);

  // Of a world position of the scene. The altitude is the origin's, whatever the position's height.
  GeoCoordinate GetLocation(const Vector3& worldPosition) const;

  GeoCoordinate GetUserLocation() const override;
  GeoCoordinate GetOriginLocation() const override { return _originLocation; }
  void UpdateOriginLocation(const GeoCoordinate& originLocation) override { _originLocation = originLocation; }
  double GetUserRotation() const override;
  double GetOriginRotation() const override { return _originRotation; }
  void SetOriginRotation(double degrees) override { _originRotation = degrees; }
  float GetUserHeight() const override { return _userHeight; }
  void SetUserHeight(float metres) override;

 private:
  GeoCoordinate _originLocation;
  double _originRotation = 0;
  Ref<ISceneRootPose> _sceneManager;
  float _userHeight = 1.2f;
};

}  // namespace plom
