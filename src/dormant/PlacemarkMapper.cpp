#include "PlacemarkMapper.h"

#include "EngineLog.h"

namespace plom {

PlacemarkPtr MapPlacemarkFullDataToBaseDataViewModel(const PlacemarkFullDataViewModel* placemarkFullData) {
  auto placemark = std::make_shared<PlacemarkBaseDataViewModel>();
  if (!placemarkFullData) {
    WriteException(std::invalid_argument("Value cannot be null: placemarkFullData"));
    return placemark;
  }
  PlacemarkDataViewModel& commonPart = *placemark;
  commonPart = *placemarkFullData;
  const PlacemarkDataViewModel defaults;
  commonPart.IsAltitudeFieldValue = defaults.IsAltitudeFieldValue;
  commonPart.HasLayerAttachments = defaults.HasLayerAttachments;
  commonPart.LabelConfiguration = defaults.LabelConfiguration;
  commonPart.FeatureLayerConfigurationId = defaults.FeatureLayerConfigurationId;
  return placemark;
}

}  // namespace plom
