// A box of latitudes and longitudes, which can clip lines and polygons.
#pragma once

#include <optional>
#include <vector>

#include "GeoCoordinate.h"
#include "Vector2d.h"

namespace plom {

class GeoBoundingBox {
 public:
  using Coordinates = std::vector<GeoCoordinate>;

  // A box from a positive to a negative longitude crosses the antimeridian. Throws std::invalid_argument if the corners
  // are in the wrong order.
  GeoBoundingBox(const GeoCoordinate& southWest, const GeoCoordinate& northEast);

  // Returns a box whose sides are radiusMetres away from the coordinate.
  static GeoBoundingBox BBoxFromCoordinate(const GeoCoordinate& coordinate, double radiusMetres);
  static double WGS84EarthRadius(double latitudeRadians);  // metres

  const GeoCoordinate& SouthWest() const { return _southWest; }
  const GeoCoordinate& NorthEast() const { return _northEast; }
  const GeoCoordinate& Min() const { return _southWest; }
  const GeoCoordinate& Max() const { return _northEast; }
  bool DoesIntersectAntimeridian() const { return _southWest.Longitude > 0 && _northEast.Longitude < 0; }
  bool Contains(const GeoCoordinate& point) const;  // also true on the sides

  // Returns the parts of a line inside the box. Where the line was cut, the altitude is interpolated.
  std::vector<Coordinates> GetLineSegments(const Coordinates& points) const;
  // Returns the parts of a polygon inside the box. Clipped parts do not repeat the first vertex at the end. Throws
  // std::invalid_argument for fewer than 3 vertices.
  std::vector<Coordinates> GetPolygonSegments(const Coordinates& polygon) const;

 private:
  GeoCoordinate _southWest;
  GeoCoordinate _northEast;
};

// True if the point is inside the polygon by the even-odd rule.
bool IsPointInPolygon(const std::vector<Vector2d>& polygon, const Vector2d& point);

}  // namespace plom
