// Placemarks as the backend sends them: objects from a company's GIS data, with their position, shape and colours.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Json.h"
#include "ObjectGeometry.h"
#include "ObjectTypeData.h"

namespace plom {

// Means "no value" in titles and ids that come from an external GIS.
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

// A key and its value. The value may be missing, which is not the same as an empty text.
struct KeyValue {
  std::string Key;
  std::optional<std::string> Value;
  bool operator==(const KeyValue&) const = default;
};
PLOM_DESCRIBE(KeyValue, Key, Value)

// The members that PlacemarkBaseDataViewModel and PlacemarkFullDataViewModel have in common.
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
  double Latitude = 0;  // of the point that stands for the whole object, in degrees
  double Longitude = 0;
  std::optional<double> Altitude = 0;  // metres above the ground or the ellipsoid, depending on AltitudeMode
  bool IsAltitudeFieldValue = false;
  std::vector<double> BoundingBox;
  GeometryPtr Geometry;
  plom::AltitudeMode AltitudeMode = plom::AltitudeMode::RelativeToGround;
  std::int32_t ProcessingResult = 0;
  bool HasLayerAttachments = false;
  std::string MainColor;  // hexadecimal
  std::string SecondColor;
  plom::ObjectType ObjectType = plom::ObjectType::Unknown;
  std::string Subtype;
  ObjectTypeDataPtr ObjectTypeData;
  std::optional<LabelConfigurationViewModel> LabelConfiguration;
  std::vector<Guid> InspectionForms;
  Guid SceneLayer;
  Guid FeatureLayerConfigurationId;
  std::string GISSymbol;  // a key in the Symbols of the search result, or the image itself as base64

  // Returns the title, or else the external id, or else the id.
  std::string ValidateHeaderText() const;
  std::string ValidateLayerHeaderText() const;
  // Returns the altitude of one of the object's points: pointAltitude, or else the record's altitude, or else 0.
  // Ignores pointAltitude if it is invalid or almost 0, or if the object is clamped to the ground.
  double GetAltitudeOrDefault(std::optional<double> pointAltitude) const;
};
PLOM_DESCRIBE(PlacemarkDataViewModel, Id, CompanyId, CompanySlug, DataSourceId, DataSourceSlug, ExternalId, Title,
              Header, Name, GeometryType, HasDescription, LayerId, LayerName, LayerFullId, Latitude, Longitude,
              Altitude, IsAltitudeFieldValue, BoundingBox, Geometry, AltitudeMode, ProcessingResult,
              HasLayerAttachments, MainColor, SecondColor, ObjectType, Subtype, ObjectTypeData, LabelConfiguration,
              InspectionForms, SceneLayer, FeatureLayerConfigurationId, GISSymbol)

// The short record, which the scene, the map and the loaders use.
struct PlacemarkBaseDataViewModel final : PlacemarkDataViewModel {
  // These check the placemark's object type or, if that is unknown, the type of its geometry.
  bool IsPoint() const;
  bool IsLine() const;
  bool IsArea() const;
  bool IsModel() const;

  // These return the parts of the geometry. They throw std::invalid_argument if the placemark or one of the parts has
  // another type. If only the member GeometryType is wrong, they log an error and return an empty list.
  std::vector<std::shared_ptr<PointGeometry>> GetPointGeometry() const;
  std::vector<std::shared_ptr<LineGeometry>> GetLineGeometry() const;
  std::vector<std::shared_ptr<PolygonGeometry>> GetPoligonGeometries() const;

  // True for a multi-geometry without parts. For such a placemark, all functions above except IsModel may throw.
  bool IsGeometryEmpty() const;

  // Returns a copy that shares the geometry with this record.
  PlacemarkBaseDataViewModel ShallowCopy() const { return *this; }
  std::string UniqueId() const;  // Id_DataSourceId
  bool IsLabelConfigured() const;
};
PLOM_DESCRIBE_DERIVED(PlacemarkBaseDataViewModel, PlacemarkDataViewModel)

using PlacemarkPtr = std::shared_ptr<PlacemarkBaseDataViewModel>;

// The placemarks in a response. Reading skips invalid placemarks, such as one with a null latitude, and logs a warning
// for each.
template <class Record>
struct PlacemarkList : std::vector<std::shared_ptr<Record>> {
  std::vector<std::string> SkippedIds;
};
template <>
struct JsonConverter<PlacemarkList<PlacemarkBaseDataViewModel>> {
  static PlacemarkList<PlacemarkBaseDataViewModel> Read(const JsonValue& value);
  static void Write(JsonWriter& writer, const PlacemarkList<PlacemarkBaseDataViewModel>& placemarks);
};

// Raw attribute values by name. A value may be absent.
using AttributeValues = JsonMap<std::optional<std::string>>;

// The complete record, with attribute values, permissions and the URL of an image.
struct PlacemarkFullDataViewModel final : PlacemarkDataViewModel {
  std::string Description;
  std::vector<KeyValue> DescriptionData;  // captions and display values
  AttributeValues DynamicProperties;
  std::string Image;  // URL of the placemark's image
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

// A placemark that a search by text has found, without its geometry and attributes.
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
