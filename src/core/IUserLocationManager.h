// The user's location and heading on Earth, and the scene's origin.
#pragma once

#include "GeoCoordinate.h"

namespace plom {

class IUserLocationManager {
 public:
  virtual ~IUserLocationManager() = default;
  virtual GeoCoordinate GetUserLocation() const = 0;  // its altitude is that of the origin
  virtual GeoCoordinate GetOriginLocation() const = 0;
  virtual void UpdateOriginLocation(const GeoCoordinate& originLocation) = 0;
  virtual double GetUserRotation() const = 0;  // degrees clockwise from north
  virtual double GetOriginRotation() const = 0;
  // Rotates the scene round the camera. Afterwards, a heading in the world plus this angle in degrees is a heading
  // clockwise from north.
  virtual void SetOriginRotation(double degrees) = 0;
  virtual float GetUserHeight() const = 0;       // metres of the camera above the ground
  virtual void SetUserHeight(float metres) = 0;  // limited to -20…20
};

}  // namespace plom
