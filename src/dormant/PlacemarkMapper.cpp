#include "PlacemarkMapper.h"

#include "EngineLog.h"

namespace plom {

PlacemarkPtr MapPlacemarkFullDataToBaseDataViewModel(const PlacemarkFullDataViewModel* placemarkFullData) {
  auto placemark = std::make_shared<PlacemarkBaseDataViewModel>();
  if (!placemarkFullData) {
    WriteException(std::invalid_argument("Value cannot be null: placemarkFullData"));
    return placemark;
  }
  PlacemarkDataViewModel& shared = *placemark;
  shared = *placemarkFullData;
  const PlacemarkDataViewModel defaults;
  shared.IsAltitudeFieldValue = defaults.IsAltitudeFieldValue;
  shared.HasLayerAttachments = defaults.HasLayerAttachments;
  shared.LabelConfiguration = defaults.LabelConfiguration;
  shared.FeatureLayerConfigurationId = defaults.FeatureLayerConfigurationId;
  return placemark;
}

}  // namespace plom
