// Estimates a position from nearby Wi-Fi access points, and loads map tiles that show where street images exist.
#pragma once

#include "GeoCoordinate.h"
#include "RestClient.h"

namespace plom {

struct WiFiAccessPoint {
  std::string MacAddress;
  double SignalStrength = 0;
};
PLOM_DESCRIBE(WiFiAccessPoint, (MacAddress, "macAddress"), (SignalStrength, "signalStrength"))

struct DetectedLocation {
  static constexpr int DEFAULT_WIFI_ZOOM = 18;

  GeoCoordinate Coordinate;  // without altitude
  int RecommendedZoom = DEFAULT_WIFI_ZOOM;
  std::optional<double> Accuracy;  // metres
};

class ApiClient {
 public:
  explicit ApiClient(SessionPtr executionContext);

  RoutineOf<DetectedLocation> GetLocationFromWifiPoints(const std::vector<WiFiAccessPoint>& points) const;
  RoutineOf<std::string> GetStreetViewCoverageImage(int x, int y, int zoom) const;  // the bytes of the image

 private:
  RestClient _geolocationClient;
  RestClient _coverageClient;
};

}  // namespace plom
