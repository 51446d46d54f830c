// The phone's own sensors of place and direction. Main thread only.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "Describe.h"

namespace plom {

enum class LocationServiceStatus { Stopped, Initializing, Running, Failed };
PLOM_DESCRIBE_ENUM(LocationServiceStatus, Stopped, Initializing, Running, Failed)

// Degrees, and metres above the ellipsoid. All zero when there is none yet.
struct LocationReading {
  double Latitude = 0;
  double Longitude = 0;
  float Altitude = 0;
  float HorizontalAccuracy = 0;
  float VerticalAccuracy = 0;
};

// Shared by the whole process: whoever stops it stops it for all.
class ILocationService {
 public:
  virtual ~ILocationService() = default;
  virtual LocationServiceStatus Status() const = 0;
  virtual void Start(float desiredAccuracyMetres, float updateDistanceMetres) = 0;
  virtual void Stop() = 0;
  virtual LocationReading LastReading() const = 0;
};

class ICompass {
 public:
  virtual ~ICompass() = default;
  virtual bool IsEnabled() const = 0;
  virtual void SetEnabled(bool isEnabled) = 0;
  // Degrees clockwise from north, which needs the location service. It is where the user looks, through the camera, not
  // where the phone's upper edge points: that is 90° beside it on a phone that is held across.
  virtual float TrueHeading() const = 0;
};

// A place as the phone's location manager keeps it, with what an outside application has attached.
struct PlatformLocation {
  double Latitude = 0;
  double Longitude = 0;
  double Altitude = 0;  // metres above the ellipsoid
  float Accuracy = 0;   // metres
  float VerticalAccuracyMeters = 0;
  std::optional<std::vector<std::pair<std::string, std::string>>> Extras;  // in the order of their keys
  std::optional<double> AgeSeconds;  // by the phone's count since its start; none where it does not tell
};

class ILocationManager {
 public:
  virtual ~ILocationManager() = default;
  // None before the first. Throws when the platform cannot answer a part of it.
  virtual std::optional<PlatformLocation> GetLastKnownLocation(std::string_view provider) const = 0;
};

}  // namespace plom
