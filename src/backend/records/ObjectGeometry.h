// Geometries of placemarks, in WGS84 degrees. Altitudes are in metres.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "Json.h"

namespace plom {

enum class GeometryType { Point, Line, MultiGeometry, Polygon, Model, Mesh };
PLOM_DESCRIBE_ENUM(GeometryType, Point, Line, MultiGeometry, Polygon, Model, Mesh)

struct IObjectGeometry {
  explicit IObjectGeometry(plom::GeometryType type) : GeometryType(type) {}
  virtual ~IObjectGeometry() = default;
  plom::GeometryType GeometryType;
};

using GeometryPtr = std::shared_ptr<IObjectGeometry>;

struct PointGeometry final : IObjectGeometry {
  PointGeometry() : IObjectGeometry(plom::GeometryType::Point) {}
  PointGeometry(double latitude, double longitude, std::optional<double> altitude = {})
      : IObjectGeometry(plom::GeometryType::Point), Latitude(latitude), Longitude(longitude), Altitude(altitude) {}
  double Latitude = 0;
  double Longitude = 0;
  std::optional<double> Altitude;
};
PLOM_DESCRIBE(PointGeometry, GeometryType, Latitude, Longitude, Altitude)

struct LineGeometry final : IObjectGeometry {
  LineGeometry() : IObjectGeometry(plom::GeometryType::Line) {}
  std::vector<PointGeometry> Points;
};
PLOM_DESCRIBE(LineGeometry, GeometryType, Points)

struct PolygonGeometry final : IObjectGeometry {
  PolygonGeometry() : IObjectGeometry(plom::GeometryType::Polygon) {}
  std::vector<PointGeometry> Points;
};
PLOM_DESCRIBE(PolygonGeometry, GeometryType, Points)

// A list of geometries. Each may be a multi-geometry, too.
struct MultiGeometry final : IObjectGeometry {
  MultiGeometry() : IObjectGeometry(plom::GeometryType::MultiGeometry) {}
  std::vector<GeometryPtr> Geometries;
};

// The JSON member "GeometryType" defines which geometry is read. Writing includes all members of the actual type.
template <>
struct JsonConverter<GeometryPtr> {
  static GeometryPtr Read(const JsonValue& value);
  static void Write(JsonWriter& writer, const GeometryPtr& geometry);
};

PLOM_DESCRIBE(MultiGeometry, GeometryType, Geometries)

// Returns a deep copy.
GeometryPtr CopyOf(const GeometryPtr& geometry);

}  // namespace plom
