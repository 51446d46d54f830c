// The input and the result of the placement screen.
#pragma once

#include "GeoCoordinate.h"
#include "GnssData.h"
#include "Placement.h"
#include "Templates.h"

namespace plom {

// The pointer's start position.
struct InitialData {
  GeoCoordinate InialLocation;
  bool IsAbsoluteElevation = false;  // the altitude is above the ellipsoid, not above the ground
  bool IsExternalGnss = false;       // an external receiver measures the heights
  Vector3 InitialPosition{0};        // position in the world
};

// The object that is created or changed. The placement screen may change the record, so pass a copy.
struct PlacemarkInitializationViewModel {
  PlacemarkFullPtr FullDataViewModel;
  JsonMap<AttributeInfoViewModel> AttributesInfos;
  std::string HeaderText;
  Guid FeatureLayerConfigurationId;
  Guid DataSourceId;
  Guid CompanyId;
  std::string CompanySlug;
  std::string DataSourceSlug;
  InitialData InitialPointData;
  std::optional<GnssData> ReadGnssData;
  float InitialPoleHeight = 0;         // metres
  bool KeepsRecordedHeights = false;   // the heights are above the ground, and stay when the object is moved
  bool IsExistingObject = false;       // false: a new object from a template
  bool HasValuesOfLastObject = false;  // has attribute values of the last object that was created from the template

  void ThrowIfIncomplete() const;  // throws std::invalid_argument with the name of the missing part
  PlacemarkPtr ToBaseModel() const;
};

// The user can place points and lines, but neither areas nor models.
inline bool CanBePlaced(ObjectType type) { return type == ObjectType::Point || type == ObjectType::Line; }
// Returns the record's object type. If it is unknown, the geometry decides: point or line.
ObjectType PlacedObjectType(const PlacemarkDataViewModel& record);

// An attribute and its initial value, for a field in a form.
struct AttributeFieldViewModel {
  AttributeInfoViewModel AttributeInfo;
  std::string Name;                         // caption of the field
  std::string Alias;                        // key of the attribute
  std::optional<std::string> InitialValue;  // the key if the value is coded

  // Returns the initial value. If it is empty, returns the default value: for coded values, its text, not its key.
  std::string GuaranteedInitialValue() const;
};

// The current value of a form's field.
struct AttributeFieldDto {
  std::string Alias;
  std::string Name;
  std::string DescriptionValue;                     // the value as displayed
  std::optional<std::string> DynamicPropertyValue;  // the value as stored
  bool operator==(const AttributeFieldDto&) const = default;
};

// Writes the values to the record. Ignores attributes that the record does not have.
void WriteAttributes(const std::vector<AttributeFieldDto>& attributes, PlacemarkFullDataViewModel& record);

struct PlacemarkCreationDto {
  std::vector<AttributeFieldDto> Attributes;
  GeometryDtoPtr Geometry;

  std::vector<KeyValue> DescriptionData() const;  // displayed values, by caption
  AttributeValues DynamicProperties() const;      // stored values, by key
};

}  // namespace plom
