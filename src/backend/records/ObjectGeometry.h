// The shape of a placemark in geographic coordinates: WGS84 degrees, altitudes in metres.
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

// Parts of one kind each; a part may be such a collection again.
struct MultiGeometry final : IObjectGeometry {
  MultiGeometry() : IObjectGeometry(plom::GeometryType::MultiGeometry) {}
  std::vector<GeometryPtr> Geometries;
};

// Chooses the record by the member "GeometryType" and writes each geometry with its own members.
template <>
struct JsonConverter<GeometryPtr> {
  static GeometryPtr Read(const JsonValue& value);
  static void Write(JsonWriter& writer, const GeometryPtr& geometry);
};

PLOM_DESCRIBE(MultiGeometry, GeometryType, Geometries)

// Shares nothing with the original.
GeometryPtr CopyOf(const GeometryPtr& geometry);

}  // namespace plom
