// The phone's location service and compass. Main thread only.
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

// A position in degrees, with altitude and accuracies in metres. The altitude is above the ellipsoid. All values are 0
// before the first position.
struct LocationReading {
  double Latitude = 0;
  double Longitude = 0;
  float Altitude = 0;
  float HorizontalAccuracy = 0;
  float VerticalAccuracy = 0;
};

// The phone's location service, which the whole application shares: after Stop(), no code receives new positions.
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
  // Returns the direction in which the camera looks, in degrees clockwise from north. In landscape, this differs by 90°
  // from the direction of the phone's upper edge. Needs the location service.
  virtual float TrueHeading() const = 0;
};

// A position from the phone's location manager. Another application may have added data to the position.
struct PlatformLocation {
  double Latitude = 0;
  double Longitude = 0;
  double Altitude = 0;  // metres above the ellipsoid
  float Accuracy = 0;   // metres
  float VerticalAccuracyMeters = 0;
  // Keys and values that another application has added, in the order in which the phone reports them.
  std::optional<std::vector<std::pair<std::string, std::string>>> Extras;
  std::optional<double> AgeSeconds;  // measured by the phone's uptime clock. Empty if the phone does not report it
};

class ILocationManager {
 public:
  virtual ~ILocationManager() = default;
  // Returns std::nullopt before the first position. Throws if the phone fails to report one of the values.
  virtual std::optional<PlatformLocation> GetLastKnownLocation(std::string_view provider) const = 0;
};

}  // namespace plom
