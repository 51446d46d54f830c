// Where on the Earth the user stands, which way he looks, and what the scene's origin is.
#pragma once

#include "GeoCoordinate.h"

namespace plom {

class IUserLocationManager {
 public:
  virtual ~IUserLocationManager() = default;
  virtual GeoCoordinate GetUserLocation() const = 0;  // with the origin's altitude
  virtual GeoCoordinate GetOriginLocation() const = 0;
  virtual void UpdateOriginLocation(const GeoCoordinate& originLocation) = 0;
  virtual double GetUserRotation() const = 0;  // degrees clockwise from north
  virtual double GetOriginRotation() const = 0;
  // Added to the heading in the world it gives that from north. To set it turns the scene about the camera.
  virtual void SetOriginRotation(double degrees) = 0;
  virtual float GetUserHeight() const = 0;       // metres of the camera above the ground
  virtual void SetUserHeight(float metres) = 0;  // kept within -20 and 20
};

}  // namespace plom
