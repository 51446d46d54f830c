// The user's location and heading on Earth, and the scene's origin.
#pragma once

#include "GeoCoordinate.h"

namespace plom {

class IUserLocationManager {
 public:
  virtual ~IUserLocationManager() = default;
  virtual GeoCoordinate GetUserLocation() const = 0;  // with the altitude of the origin
  virtual GeoCoordinate GetOriginLocation() const = 0;
  virtual void UpdateOriginLocation(const GeoCoordinate& originLocation) = 0;
  virtual double GetUserRotation() const = 0;  // degrees clockwise from north
  // The heading of the world's z axis on Earth, in degrees clockwise from north. Setting it rotates the scene round the
  // camera.
  virtual double GetOriginRotation() const = 0;
  virtual void SetOriginRotation(double degrees) = 0;
  virtual float GetUserHeight() const = 0;       // height of the camera above the ground, in metres
  virtual void SetUserHeight(float metres) = 0;  // limits the height to -20…20
};

}  // namespace plom
