/*
 * Reads, writes and copies geometries that are held by a pointer to their common base. Reading
 * picks the class from the number in "GeometryType", and writing picks it from the field of the
 * same name. A multi-geometry holds further such pointers, so all three operations descend into
 * its parts.
 */
#include "ObjectGeometry.h"

namespace plom {

GeometryPtr JsonConverter<GeometryPtr>::Read(const JsonValue& value) {
  if (value.IsNull()) return nullptr;
  const JsonValue geometryType = value.RequiredMember("GeometryType");
  // The number is the position in the enum: 0 is a point, 1 a line, 2 a multi-geometry and 3 a
  // polygon. Model (4) and Mesh (5) have no class here and end in the exception.
  switch (static_cast<GeometryType>(geometryType.AsInteger())) {
    case GeometryType::Point: return std::make_shared<PointGeometry>(value.As<PointGeometry>());
    case GeometryType::Line: return std::make_shared<LineGeometry>(value.As<LineGeometry>());
    case GeometryType::Polygon: return std::make_shared<PolygonGeometry>(value.As<PolygonGeometry>());
    case GeometryType::MultiGeometry: {
      auto multiGeometry = std::make_shared<MultiGeometry>();
      // Each part passes through this converter again, so parts can be nested or null.
      ReadJson(value.RequiredMember("Geometries"), multiGeometry->Geometries);
      return multiGeometry;
    }
    default: throw JsonError("Unsupported type of geometry " + geometryType.AsText());
  }
}

void JsonConverter<GeometryPtr>::Write(JsonWriter& writer, const GeometryPtr& geometry) {
  if (!geometry) return writer.Null();
  // The casts below are unchecked. GeometryType must therefore keep the value that the constructor
  // of the actual class gave it.
  switch (geometry->GeometryType) {
    case GeometryType::Point: return WriteJson(writer, static_cast<const PointGeometry&>(*geometry));
    case GeometryType::Line: return WriteJson(writer, static_cast<const LineGeometry&>(*geometry));
    case GeometryType::Polygon: return WriteJson(writer, static_cast<const PolygonGeometry&>(*geometry));
    case GeometryType::MultiGeometry: return WriteJson(writer, static_cast<const MultiGeometry&>(*geometry));
    default: throw JsonError("Unsupported type of geometry " + ToText(geometry->GeometryType));
  }
}

GeometryPtr CopyOf(const GeometryPtr& geometry) {
  if (const auto* point = dynamic_cast<const PointGeometry*>(geometry.get()))
    return std::make_shared<PointGeometry>(*point);
  if (const auto* line = dynamic_cast<const LineGeometry*>(geometry.get()))
    return std::make_shared<LineGeometry>(*line);
  if (const auto* polygon = dynamic_cast<const PolygonGeometry*>(geometry.get()))
    return std::make_shared<PolygonGeometry>(*polygon);
  if (const auto* multiGeometry = dynamic_cast<const MultiGeometry*>(geometry.get())) {
    auto multiGeometryCopy = std::make_shared<MultiGeometry>();
    // Copying the vector itself would copy only the pointers, and both geometries would then share
    // their parts.
    for (const GeometryPtr& part : multiGeometry->Geometries) multiGeometryCopy->Geometries.push_back(CopyOf(part));
    return multiGeometryCopy;
  }
  // Reached for null, for which each cast above gives null, and for a class not handled above.
  return nullptr;
}

}  // namespace plom
