#include "PlacemarkCreationDto.h"

#include "ThrowIfEmpty.h"

namespace plom {

void PlacemarkInitializationViewModel::ThrowIfIncomplete() const {
  ThrowIfEmpty(FullDataViewModel, "placemarkFullDataViewModel");
  ThrowIfEmpty(HeaderText, "headerText");
  ThrowIfEmpty(CompanySlug, "companySlug");
  ThrowIfEmpty(DataSourceSlug, "dataSourceSlug");
}

ObjectType PlacedObjectType(const PlacemarkDataViewModel& record) {
  if (record.ObjectType != ObjectType::Unknown) return record.ObjectType;
  if (dynamic_cast<const PointGeometry*>(record.Geometry.get())) return ObjectType::Point;
  return dynamic_cast<const LineGeometry*>(record.Geometry.get()) ? ObjectType::Line : ObjectType::Unknown;
}

PlacemarkPtr PlacemarkInitializationViewModel::ToBaseModel() const {
  auto placemark = std::make_shared<PlacemarkBaseDataViewModel>();
  PlacemarkDataViewModel& commonData = *placemark;
  commonData = *FullDataViewModel;
  placemark->CompanyId = CompanyId;
  placemark->CompanySlug = CompanySlug;
  placemark->DataSourceId = DataSourceId;
  placemark->DataSourceSlug = DataSourceSlug;
  placemark->FeatureLayerConfigurationId = FeatureLayerConfigurationId;
  return placemark;
}

std::string AttributeFieldViewModel::GuaranteedInitialValue() const {
  if (InitialValue && !InitialValue->empty()) return *InitialValue;
  const std::string& defaultKey = AttributeInfo.DefaultValueKey;
  if (defaultKey.empty() || AttributeInfo.Type != AttributeType::CodedValue) return defaultKey;
  const std::string* defaultText = FindByKey(AttributeInfo.Values, defaultKey);
  return defaultText ? *defaultText : defaultKey;
}

void WriteAttributes(const std::vector<AttributeFieldDto>& attributes, PlacemarkFullDataViewModel& record) {
  for (const AttributeFieldDto& attribute : attributes) {
    for (KeyValue& description : record.DescriptionData)
      if (description.Key == attribute.Name) description.Value = attribute.DescriptionValue;
    for (auto& [key, value] : record.DynamicProperties)
      if (key == attribute.Alias) value = attribute.DynamicPropertyValue;
  }
}

std::vector<KeyValue> PlacemarkCreationDto::DescriptionData() const {
  std::vector<KeyValue> descriptions;
  for (const AttributeFieldDto& attribute : Attributes)
    descriptions.push_back({attribute.Name, attribute.DescriptionValue});
  return descriptions;
}

AttributeValues PlacemarkCreationDto::DynamicProperties() const {
  AttributeValues values;
  for (const AttributeFieldDto& attribute : Attributes)
    values.emplace_back(attribute.Alias, attribute.DynamicPropertyValue);
  return values;
}

}  // namespace plom
