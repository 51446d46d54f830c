/*
 * Turns JSON into the geometries and templates of new placemarks and back, and calculates the
 * altitude that a placed object gets in its record. The type stored in a geometry decides which
 * DTO is read or written, so it is the link between both directions. Conversion to a line or an
 * area goes through one shared helper.
 */
#include "Templates.h"

#include "ReadValidRecords.h"
#include "ShownHeights.h"

namespace plom {
namespace {

// Copies the coordinates in their order and drops GeoCoordinateMetaInfo. An empty list gives a
// geometry without points, not null.
template <class Geometry>
std::shared_ptr<Geometry> ToGeometry(const std::vector<PointDto>& points) {
  auto geometry = std::make_shared<Geometry>();
  for (const PointDto& point : points)
    geometry->Points.emplace_back(point.GeoCoordinate.Lat, point.GeoCoordinate.Long, point.GeoCoordinate.AltOrNull);
  return geometry;
}

}  // namespace

std::shared_ptr<LineGeometry> LineDto::ToLineGeometry(const std::vector<PointDto>& points) {
  return ToGeometry<LineGeometry>(points);
}

std::shared_ptr<PolygonGeometry> PolygonDto::ToPolygonGeometry(const std::vector<PointDto>& points) {
  return ToGeometry<PolygonGeometry>(points);
}

GeometryDtoPtr JsonConverter<GeometryDtoPtr>::Read(const JsonValue& value) {
  if (value.IsNull()) return nullptr;
  switch (value.RequiredMember("GeometryTypeSerializable").As<TemplateGeometryType>()) {
    case TemplateGeometryType::Point: return std::make_shared<PointDto>(value.As<PointDto>());
    case TemplateGeometryType::Line: return std::make_shared<LineDto>(value.As<LineDto>());
    case TemplateGeometryType::Polygon: return std::make_shared<PolygonDto>(value.As<PolygonDto>());
  }
  throw JsonError("Unknown geometry of a new placemark.");
}

void JsonConverter<GeometryDtoPtr>::Write(JsonWriter& writer, const GeometryDtoPtr& geometry) {
  if (!geometry) return writer.Null();
  // The casts are unchecked, so GeometryTypeSerializable must match the object's real class, as
  // the constructors of the DTOs ensure.
  switch (geometry->GeometryTypeSerializable) {
    case TemplateGeometryType::Point: return WriteJson(writer, static_cast<const PointDto&>(*geometry));
    case TemplateGeometryType::Line: return WriteJson(writer, static_cast<const LineDto&>(*geometry));
    case TemplateGeometryType::Polygon: return WriteJson(writer, static_cast<const PolygonDto&>(*geometry));
  }
}

std::vector<TemplatePtr> JsonConverter<std::vector<TemplatePtr>>::Read(const JsonValue& value) {
  return ReadValidRecords<TemplatePtr>(value, "A template");
}
void JsonConverter<std::vector<TemplatePtr>>::Write(JsonWriter& writer, const std::vector<TemplatePtr>& templates) {
  WriteRecords(writer, templates);
}

double ToRecordAltitude(const PlacemarkDataViewModel& templateRecord, double placedAltitude, double groundHeight) {
  // Checked before the altitude mode, because a depth must not be mixed with the placed altitude.
  // Without a valid height the depth is 0.
  if (templateRecord.ObjectTypeData && templateRecord.ObjectTypeData->IsPointOfType(PointSubtype::Manhole))
    return ValidHeight(templateRecord.Altitude).value_or(0);
  const bool isOnTerrain = placedAltitude == 0 || templateRecord.AltitudeMode == AltitudeMode::ClampToGround;
  const double heightAboveEllipsoid = isOnTerrain ? groundHeight : placedAltitude;
  // With the ground at 46 and an object placed at 47.5, Absolute gives 47.5 and RelativeToGround
  // gives 1.5. ClampToGround gives 46 - 46 = 0.
  return templateRecord.AltitudeMode == AltitudeMode::Absolute ? heightAboveEllipsoid
                                                               : heightAboveEllipsoid - groundHeight;
}

}  // namespace plom
