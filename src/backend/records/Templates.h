// Templates for new placemarks, attributes of feature layers, and requests that create and edit placemarks.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "PlacemarkData.h"

namespace plom {

enum class AttributeType { SimpleValue, CodedValue, Range };
PLOM_DESCRIBE_ENUM(AttributeType, SimpleValue, CodedValue, Range)

struct AttributeInfoViewModel {
  AttributeType Type{};
  std::string FieldType;        // "string", "double", "int32", "datetime", …
  std::string DefaultValueKey;  // a key of Values, or the value itself if Values is empty
  JsonMap<std::string> Values;  // for coded values: key to display text
  bool IsDisplayable = false;
  bool IsNullable = false;
};
PLOM_DESCRIBE(AttributeInfoViewModel, Type, FieldType, DefaultValueKey, Values, IsDisplayable, IsNullable)

struct PlacemarkCreationTemplateViewModel {
  Guid CompanyId;
  std::string CompanySlug;
  Guid DataSourceId;
  std::string DataSourceSlug;
  Guid FeatureLayerConfigurationId;
  std::string FeatureLayerName;
  std::string MeshId;
  std::string MeshImageUrl;
  PlacemarkFullPtr Template;  // the new placemark's initial data
  std::optional<JsonMap<AttributeInfoViewModel>> AttributesInfos;
  bool HasValuesOfLastObject = false;  // true if Template has the attribute values of the object last created from it
};
PLOM_DESCRIBE(PlacemarkCreationTemplateViewModel, CompanyId, CompanySlug, DataSourceId, DataSourceSlug,
              FeatureLayerConfigurationId, FeatureLayerName, MeshId, MeshImageUrl, Template, AttributesInfos)

using TemplatePtr = std::shared_ptr<PlacemarkCreationTemplateViewModel>;

// Reading skips invalid templates and logs a warning for each.
template <>
struct JsonConverter<std::vector<TemplatePtr>> {
  static std::vector<TemplatePtr> Read(const JsonValue& value);
  static void Write(JsonWriter& writer, const std::vector<TemplatePtr>& templates);
};

struct NewPosition {
  double Lat = 0;  // WGS84 degrees
  double Long = 0;
  std::optional<double> AltOrNull;  // metres
};
PLOM_DESCRIBE(NewPosition, Lat, Long, AltOrNull)

struct PositionMetaInfo {
  std::optional<NewPosition> GnssCoordinateOrNull;  // absent if the position does not come from GNSS
  double PoleHeight = 0;                            // metres from the ground up to the antenna
  bool ManualCorrection = false;                    // true if the user has moved the object away from the fix
};
PLOM_DESCRIBE(PositionMetaInfo, GnssCoordinateOrNull, PoleHeight, ManualCorrection)

// The type of a new or moved placemark's geometry.
enum class TemplateGeometryType { Point, Line, Polygon };
PLOM_DESCRIBE_ENUM(TemplateGeometryType, Point, Line, Polygon)

struct IGeometryDto {
  explicit IGeometryDto(TemplateGeometryType type) : GeometryTypeSerializable(type) {}
  virtual ~IGeometryDto() = default;
  TemplateGeometryType GeometryTypeSerializable;
};

struct PointDto final : IGeometryDto {
  PointDto() : IGeometryDto(TemplateGeometryType::Point) {}
  explicit PointDto(NewPosition position, std::optional<PositionMetaInfo> metaInfo = {})
      : IGeometryDto(TemplateGeometryType::Point),
        GeoCoordinate(position),
        GeoCoordinateMetaInfo(std::move(metaInfo)) {}
  NewPosition GeoCoordinate;
  std::optional<PositionMetaInfo> GeoCoordinateMetaInfo;
};
PLOM_DESCRIBE(PointDto, GeometryTypeSerializable, GeoCoordinate, GeoCoordinateMetaInfo)

struct LineDto final : IGeometryDto {
  explicit LineDto(std::vector<PointDto> points = {})
      : IGeometryDto(TemplateGeometryType::Line), Points(std::move(points)) {}
  std::vector<PointDto> Points;
  static std::shared_ptr<LineGeometry> ToLineGeometry(const std::vector<PointDto>& points);
};
PLOM_DESCRIBE(LineDto, GeometryTypeSerializable, Points)

struct PolygonDto final : IGeometryDto {
  explicit PolygonDto(std::vector<PointDto> points = {})
      : IGeometryDto(TemplateGeometryType::Polygon), Points(std::move(points)) {}
  std::vector<PointDto> Points;
  static std::shared_ptr<PolygonGeometry> ToPolygonGeometry(const std::vector<PointDto>& points);
};
PLOM_DESCRIBE(PolygonDto, GeometryTypeSerializable, Points)

using GeometryDtoPtr = std::shared_ptr<IGeometryDto>;
template <>
struct JsonConverter<GeometryDtoPtr> {
  static GeometryDtoPtr Read(const JsonValue& value);
  static void Write(JsonWriter& writer, const GeometryDtoPtr& geometry);
};

// Converts the altitude of a placed object to the altitude for its record, in the AltitudeMode of templateRecord.
// - placedAltitude and groundHeight are in metres above the ellipsoid.
// - The object is on the terrain if placedAltitude is 0, or if templateRecord is clamped to the ground.
// - Manholes get the altitude of templateRecord, which is their depth.
double ToRecordAltitude(const PlacemarkDataViewModel& templateRecord, double placedAltitude, double groundHeight);

struct NewPlacemarkCreateViewModel {
  GeometryDtoPtr Geometry;
  std::vector<KeyValue> Attributes;
};
PLOM_DESCRIBE(NewPlacemarkCreateViewModel, Geometry, Attributes)

struct EditAttributeViewModel {
  std::vector<KeyValue> AttributeChanges;  // only the changed attributes
};
PLOM_DESCRIBE(EditAttributeViewModel, AttributeChanges)

struct EditPositionViewModel {
  GeometryDtoPtr NewGeometry;
};
PLOM_DESCRIBE(EditPositionViewModel, NewGeometry)

struct CreatePlacemarkViewModel {
  double Latitude = 0;
  double Longitude = 0;
  std::string DeviceId;
  std::string Screenshot;
  std::string AudioMessage;
};
PLOM_DESCRIBE(CreatePlacemarkViewModel, Latitude, Longitude, DeviceId, Screenshot, AudioMessage)

struct AttachmentsAssociatedWithPlacemarkViewModel {
  std::string Id;
  std::string ContentType;
  std::string Size;
  std::string Name;
};
PLOM_DESCRIBE(AttachmentsAssociatedWithPlacemarkViewModel, Id, ContentType, Size, Name)

struct AttachmentFileStream {
  std::string Attachment;
};
PLOM_DESCRIBE(AttachmentFileStream, Attachment)

}  // namespace plom
