// Placemarks as the backend sends them: one object of the company's records with its place, shape and colours.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Json.h"
#include "ObjectGeometry.h"
#include "ObjectTypeData.h"

namespace plom {

// Stands for "no value" in titles and ids of the outside GIS.
inline constexpr std::string_view ARCGIS_NULL_FIELD_VALUE = "&lt;Null&gt;";

enum class AltitudeMode : std::uint8_t { RelativeToGround, Absolute, ClampToGround };
PLOM_DESCRIBE_ENUM(AltitudeMode, RelativeToGround, Absolute, ClampToGround)

enum class LabelMarkerViewModel { None, Triangle, Pin, Point };
PLOM_DESCRIBE_ENUM(LabelMarkerViewModel, None, Triangle, Pin, Point)

enum class Permission { AttributeChanges, PositionChanges, NewPlacemark };
PLOM_DESCRIBE_ENUM(Permission, AttributeChanges, PositionChanges, NewPlacemark)

struct LabelConfigurationViewModel {
  LabelMarkerViewModel LabelMarker = LabelMarkerViewModel::None;
  bool ShowText = false;
  bool ShowRiser = false;
};
PLOM_DESCRIBE(LabelConfigurationViewModel, LabelMarker, ShowText, ShowRiser)

// An entry of a list of text pairs. No value is another thing than an empty one.
struct KeyValue {
  std::string Key;
  std::optional<std::string> Value;
  bool operator==(const KeyValue&) const = default;
};
PLOM_DESCRIBE(KeyValue, Key, Value)

// What the working record and the full one have in common.
struct PlacemarkDataViewModel {
  std::string Id;  // within its data source
  Guid CompanyId;
  std::string CompanySlug;
  Guid DataSourceId;
  std::string DataSourceSlug;
  std::string ExternalId;
  std::string Title;
  std::string Header;  // shown instead of the layer's name; may be empty
  std::string Name;
  plom::GeometryType GeometryType = plom::GeometryType::Point;
  bool HasDescription = false;
  std::string LayerId;
  std::string LayerName;
  std::string LayerFullId;
  double Latitude = 0;  // of the anchor position
  double Longitude = 0;
  std::optional<double> Altitude = 0;  // metres; its reference follows AltitudeMode
  bool IsAltitudeFieldValue = false;
  std::vector<double> BoundingBox;
  GeometryPtr Geometry;
  plom::AltitudeMode AltitudeMode = plom::AltitudeMode::RelativeToGround;
  std::int32_t ProcessingResult = 0;
  bool HasLayerAttachments = false;
  std::string MainColor;  // hex colour text
  std::string SecondColor;
  plom::ObjectType ObjectType = plom::ObjectType::Unknown;
  std::string Subtype;
  ObjectTypeDataPtr ObjectTypeData;
  std::optional<LabelConfigurationViewModel> LabelConfiguration;
  std::vector<Guid> InspectionForms;
  Guid SceneLayer;
  Guid FeatureLayerConfigurationId;
  std::string GISSymbol;  // a key of the answer's symbols, or the image itself as base64

  // The title, else the outside id, else the id.
  std::string ValidateHeaderText() const;
  std::string ValidateLayerHeaderText() const;
  // The value, unless it is unknown or next to 0 or the object lies on the ground: then the record's own altitude.
  double GetAltitudeOrDefault(std::optional<double> value) const;
};
PLOM_DESCRIBE(PlacemarkDataViewModel, Id, CompanyId, CompanySlug, DataSourceId, DataSourceSlug, ExternalId, Title,
              Header, Name, GeometryType, HasDescription, LayerId, LayerName, LayerFullId, Latitude, Longitude,
              Altitude, IsAltitudeFieldValue, BoundingBox, Geometry, AltitudeMode, ProcessingResult,
              HasLayerAttachments, MainColor, SecondColor, ObjectType, Subtype, ObjectTypeData, LabelConfiguration,
              InspectionForms, SceneLayer, FeatureLayerConfigurationId, GISSymbol)

// The record that scene, map and loaders work with.
struct PlacemarkBaseDataViewModel final : PlacemarkDataViewModel {
  // By object type; by geometry only when that is unknown.
  bool IsPoint() const;
  bool IsLine() const;
  bool IsArea() const;
  bool IsModel() const;

  // The geometry as a list of its parts. Throws when the record is of another kind or a part does not fit.
  std::vector<std::shared_ptr<PointGeometry>> GetPointGeometry() const;
  std::vector<std::shared_ptr<LineGeometry>> GetLineGeometry() const;
  std::vector<std::shared_ptr<PolygonGeometry>> GetPoligonGeometries() const;

  // True for a multi-geometry without parts, of which all of the above but IsModel may throw.
  bool IsGeometryEmpty() const;

  // Shares the geometry with this record.
  PlacemarkBaseDataViewModel ShallowCopy() const { return *this; }
  std::string UniqueId() const;  // Id_DataSourceId
  bool IsLabelConfigured() const;
};
PLOM_DESCRIBE_DERIVED(PlacemarkBaseDataViewModel, PlacemarkDataViewModel)

using PlacemarkPtr = std::shared_ptr<PlacemarkBaseDataViewModel>;

// Those that an answer holds. One that cannot be read, such as one with a null place, is left out with a warning.
template <class Record>
struct PlacemarkList : std::vector<std::shared_ptr<Record>> {
  std::vector<std::string> SkippedIds;  // ids
};
template <>
struct JsonConverter<PlacemarkList<PlacemarkBaseDataViewModel>> {
  static PlacemarkList<PlacemarkBaseDataViewModel> Read(const JsonValue& value);
  static void Write(JsonWriter& writer, const PlacemarkList<PlacemarkBaseDataViewModel>& placemarks);
};

// Raw attribute values by name; an attribute may have none.
using AttributeValues = JsonMap<std::optional<std::string>>;

// With attribute values, permissions and image.
struct PlacemarkFullDataViewModel final : PlacemarkDataViewModel {
  std::string Description;
  std::vector<KeyValue> DescriptionData;  // captions and display values
  AttributeValues DynamicProperties;
  std::string Image;  // address of the placemark's image
  std::string GISSymbolHash;
  std::vector<Permission> Permissions;
};
PLOM_DESCRIBE_DERIVED(PlacemarkFullDataViewModel, PlacemarkDataViewModel, Description, DescriptionData,
                      DynamicProperties, Image, GISSymbolHash, Permissions)

using PlacemarkFullPtr = std::shared_ptr<PlacemarkFullDataViewModel>;

template <>
struct JsonConverter<PlacemarkList<PlacemarkFullDataViewModel>> {
  static PlacemarkList<PlacemarkFullDataViewModel> Read(const JsonValue& value);
  static void Write(JsonWriter& writer, const PlacemarkList<PlacemarkFullDataViewModel>& placemarks);
};

struct PlacemarkMinimizedDataViewModel {
  std::string Id;
  GeometryPtr Geometry;
  std::string MainColor;
  std::string SecondColor;
  plom::ObjectType ObjectType = plom::ObjectType::Unknown;
  std::string Subtype;
  std::optional<bool> IsForwardDirection;
};
PLOM_DESCRIBE(PlacemarkMinimizedDataViewModel, Id, Geometry, MainColor, SecondColor, ObjectType, Subtype,
              IsForwardDirection)

// What a search by text returns.
struct PlacemarkRefDataViewModel {
  std::string Id;
  std::string CompanyId;
  std::string CompanySlug;
  Guid DataSourceId;
  std::string DataSourceSlug;
  std::string ExternalId;
  std::string Title;
  std::string Name;
  std::string LayerId;
  std::string LayerName;
  Guid FeatureLayerConfigurationId;
  double Latitude = 0;
  double Longitude = 0;
  std::optional<double> Altitude = 0;
  std::vector<double> BoundingBox;
};
PLOM_DESCRIBE(PlacemarkRefDataViewModel, Id, CompanyId, CompanySlug, DataSourceId, DataSourceSlug, ExternalId, Title,
              Name, LayerId, LayerName, FeatureLayerConfigurationId, Latitude, Longitude, Altitude, BoundingBox)

}  // namespace plom
