// A box of latitudes and longitudes that can cut lines and polygons to itself.
#pragma once

#include <optional>
#include <vector>

#include "GeoCoordinate.h"
#include "Vector2d.h"

namespace plom {

class GeoBoundingBox {
 public:
  using Coordinates = std::vector<GeoCoordinate>;

  // A box from a positive to a negative longitude crosses the antimeridian. Corners in the wrong order are an
  // std::invalid_argument.
  GeoBoundingBox(const GeoCoordinate& southWest, const GeoCoordinate& northEast);

  // Reaches radius metres from the coordinate to each side.
  static GeoBoundingBox BBoxFromCoordinate(const GeoCoordinate& coordinate, double radiusMetres);
  static double WGS84EarthRadius(double latitudeRadians);  // metres

  const GeoCoordinate& SouthWest() const { return _southWest; }
  const GeoCoordinate& NorthEast() const { return _northEast; }
  const GeoCoordinate& Min() const { return _southWest; }
  const GeoCoordinate& Max() const { return _northEast; }
  bool DoesIntersectAntimeridian() const { return _southWest.Longitude > 0 && _northEast.Longitude < 0; }
  bool Contains(const GeoCoordinate& point) const;  // the sides included

  // The parts of a line inside the box. Where it was cut, altitudes are interpolated.
  std::vector<Coordinates> GetLineSegments(const Coordinates& points) const;
  // The parts of a polygon inside the box, without a repeated closing vertex. At least 3 vertices.
  std::vector<Coordinates> GetPolygonSegments(const Coordinates& polygon) const;

 private:
  GeoCoordinate _southWest;
  GeoCoordinate _northEast;
};

// Even-odd rule in the plane.
bool IsPointInPolygon(const std::vector<Vector2d>& polygon, const Vector2d& point);

}  // namespace plom
