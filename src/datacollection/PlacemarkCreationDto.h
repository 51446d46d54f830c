// What a placement starts from, and what comes out of it.
#pragma once

#include "GeoCoordinate.h"
#include "GnssData.h"
#include "Placement.h"
#include "Templates.h"

namespace plom {

// Where the pointer starts.
struct InitialData {
  GeoCoordinate InialLocation;
  bool IsAbsoluteElevation = false;  // the height counts from the ellipsoid, not from the terrain
  bool IsExternalGnss = false;
  Vector3 InitialPosition{0};  // world
};

// The placemark that is created or moved. The record belongs to the placement, which may change it.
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
  float InitialPoleHeight = 0;    // metres
  bool KeepsOwnHeights = false;   // an object that stands already moves along the terrain
  bool IsExistingObject = false;  // else a new one, whose attributes come from a template
  bool IsFilledIn = false;        // with what the user has written for another object of its kind

  void ExpectComplete() const;  // std::invalid_argument names what is missing
  PlacemarkPtr ToBaseModel() const;
};

// There are points and lines to be placed, no areas or models.
inline bool CanBePlaced(ObjectType type) { return type == ObjectType::Point || type == ObjectType::Line; }
// As which of them. What nobody has called a kind goes by its shape.
ObjectType PlacedObjectType(const PlacemarkDataViewModel& record);

// One attribute as its field in a form begins.
struct AttributeFieldViewModel {
  AttributeInfoViewModel AttributeInfo;
  std::string Name;                         // the caption
  std::string Alias;                        // the attribute's key
  std::optional<std::string> InitialValue;  // of a coded value its key

  // The initial value; where that is empty the default one, as it is shown.
  std::string GuaranteedInitialValue() const;
};

// What a field hands back.
struct AttributeFieldDto {
  std::string Alias;
  std::string Name;
  std::string DescriptionValue;                     // as it is shown
  std::optional<std::string> DynamicPropertyValue;  // as it is kept
  bool operator==(const AttributeFieldDto&) const = default;
};

// Of these attributes those that the record has.
void WriteAttributes(const std::vector<AttributeFieldDto>& attributes, PlacemarkFullDataViewModel& record);

struct PlacemarkCreationDto {
  std::vector<AttributeFieldDto> Attributes;
  GeometryDtoPtr Geometry;

  std::vector<KeyValue> DescriptionData() const;  // by caption
  AttributeValues DynamicProperties() const;      // by key
};

}  // namespace plom
