// Conversions between WGS84 degrees and metres, in double precision.
#pragma once

#include <optional>

#include <glm/glm.hpp>

#include "GeoCoordinate.h"

namespace plom {

// Earth-centred, Earth-fixed coordinates in metres.
struct Ecef {
  double X = 0, Y = 0, Z = 0;
};

// Metres east, north and up of a reference point. The scene's axes are x = east, y = up, z = north.
struct Enu {
  double East = 0, North = 0, Up = 0;
};

// Degrees, and metres above the ellipsoid.
struct Geodetic {
  double Latitude = 0, Longitude = 0, Height = 0;
};

struct GpsUtils {
  static constexpr double SEMIMAJOR_AXIS = 6378137.0;
  static constexpr double SEMIMINOR_AXIS = 6356752.3142;
  static constexpr double F = 0.0033528106718309896;
  static constexpr double E_SQ = 0.006694380004260835;
  static constexpr double DEGREES_TO_RADIANS = 0.017453292519943295;
  static constexpr double RADIANS_TO_DEGREES = 57.29577951308232;
  static constexpr double EARTH_RADIUS = 6378137.0;

  static Ecef GeodeticToEcef(double latitude, double longitude, double height);
  static Enu EcefToEnu(const Ecef& point, double latitude0, double longitude0, double height0);
  static Enu GeodeticToEnu(double latitude, double longitude, double height, double latitude0, double longitude0,
                           double height0);
  static Ecef EnuToEcef(const Enu& offset, double latitude0, double longitude0, double height0);
  static Geodetic EcefToGeodetic(const Ecef& point);
  static Geodetic EnuToGeodetic(const Enu& offset, double latitude0, double longitude0, double height0);

  // Great-circle distance in metres. Rounding errors are small even if the points are a few millimetres apart.
  static double GetDistance(const GeoCoordinate& from, const GeoCoordinate& to) {
    return GeoCoordinate::Distance(from, to);
  }
  static double GetDistance(double latitude1, double longitude1, double latitude2, double longitude2);

  // Returns the coordinate's position in a scene with this origin, in metres. East and North do not depend on the
  // altitude, so that points above each other stay above each other in the scene. Up is lower for distant points,
  // because the Earth is curved.
  static Enu GeodeticToScene(const GeoCoordinate& coordinate, const GeoCoordinate& origin);

  // Converts an offset in metres to an offset in degrees, near this latitude.
  static GeoCoordinate ConvertMetersToGeodetic(double northMetres, double eastMetres, double upMetres,
                                               double placeLatitude);

  static double ConvertToRadians(double degrees) { return degrees * DEGREES_TO_RADIANS; }
  static double ConvertToDegrees(double radians) { return radians * RADIANS_TO_DEGREES; }
};

// Converts coordinates to metres east, north and up of one reference point, and back. Faster than GpsUtils for many
// coordinates.
class EnuFrame {
 public:
  EnuFrame(double latitude0, double longitude0, double height0);
  Enu FromGeodetic(double latitude, double longitude, double height) const;
  Enu FromEcef(const Ecef& point) const;
  Ecef ToEcef(const Enu& offset) const;

 private:
  double _sinLatitude, _cosLatitude, _sinLongitude, _cosLongitude;
  Ecef _origin;
};

struct GeoUtils {
  // Haversine distance in metres. Only accurate for short distances, because it uses the first latitude for both
  // points.
  static double GetDistanceBetweenTwoCoordinates(double latitude1, double longitude1, double latitude2,
                                                 double longitude2);

  // Both functions return how many metres the Earth's curved surface lies below the horizontal plane through the
  // origin. The first one takes x and z of scene positions, the second one the distance from the origin. For distances
  // of more than one Earth radius, they return std::nullopt.
  static std::optional<float> CalculateEllipsoidalCurvatureAtTheProjectionOfPoint(const glm::vec2& point,
                                                                                  const glm::vec2& origin);
  static std::optional<float> CurvatureDrop(double horizontalMetres);
};

}  // namespace plom
