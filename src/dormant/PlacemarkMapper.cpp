#include "PlacemarkMapper.h"

#include "EngineLog.h"

namespace plom {

PlacemarkPtr MapPlacemarkFullDataToBaseDataViewModel(const PlacemarkFullDataViewModel* placemarkFullData) {
  auto placemark = std::make_shared<PlacemarkBaseDataViewModel>();
  if (!placemarkFullData) {
    WriteException(std::invalid_argument("Value cannot be null: placemarkFullData"));
    return placemark;
  }
  PlacemarkDataViewModel& commonFields = *placemark;
  commonFields = *placemarkFullData;
  const PlacemarkDataViewModel defaultFields;
  commonFields.IsAltitudeFieldValue = defaultFields.IsAltitudeFieldValue;
  commonFields.HasLayerAttachments = defaultFields.HasLayerAttachments;
  commonFields.LabelConfiguration = defaultFields.LabelConfiguration;
  commonFields.FeatureLayerConfigurationId = defaultFields.FeatureLayerConfigurationId;
  return placemark;
}

}  // namespace plom
