/*
 * Converts placed points, lines and polygons to record geometries, and lists the points of a
 * record geometry. Both functions find the class by dynamic casts, which give null for a null
 * pointer, so null needs no check of its own.
 */
#include "PlacedGeometry.h"

namespace plom {

GeometryPtr ToGeometry(const GeometryDtoPtr& placedGeometry) {
  if (const auto* line = dynamic_cast<const LineDto*>(placedGeometry.get()))
    return LineDto::ToLineGeometry(line->Points);
  if (const auto* polygon = dynamic_cast<const PolygonDto*>(placedGeometry.get()))
    return PolygonDto::ToPolygonGeometry(polygon->Points);
  const auto* point = dynamic_cast<const PointDto*>(placedGeometry.get());
  // Covers null as well as a class other than the three handled here.
  if (!point) return nullptr;
  const NewPosition& position = point->GeoCoordinate;
  return std::make_shared<PointGeometry>(position.Lat, position.Long, position.AltOrNull);
}

std::vector<PointGeometry> PointsOf(const GeometryPtr& geometry) {
  if (const auto* point = dynamic_cast<const PointGeometry*>(geometry.get())) return {*point};
  if (const auto* line = dynamic_cast<const LineGeometry*>(geometry.get())) return line->Points;
  if (const auto* polygon = dynamic_cast<const PolygonGeometry*>(geometry.get())) return polygon->Points;
  // The parts of a multi-geometry are not searched; a caller has to pass them one by one.
  return {};
}

}  // namespace plom
