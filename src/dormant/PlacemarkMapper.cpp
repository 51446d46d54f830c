/*
 * Builds a base placemark record by copying the shared fields of a full record and then setting
 * four of them back to their defaults.
 */
#include "PlacemarkMapper.h"

#include "EngineLog.h"

namespace plom {

PlacemarkPtr MapPlacemarkFullDataToBaseDataViewModel(const PlacemarkFullDataViewModel* placemarkFullData) {
  auto placemark = std::make_shared<PlacemarkBaseDataViewModel>();
  if (!placemarkFullData) {
    // Logs the exception instead of throwing it, so the caller gets a non-null record in either
    // case.
    WriteException(std::invalid_argument("Value cannot be null: placemarkFullData"));
    return placemark;
  }
  PlacemarkDataViewModel& commonData = *placemark;
  commonData = *placemarkFullData;
  const PlacemarkDataViewModel defaultData;
  commonData.IsAltitudeFieldValue = defaultData.IsAltitudeFieldValue;
  commonData.HasLayerAttachments = defaultData.HasLayerAttachments;
  commonData.LabelConfiguration = defaultData.LabelConfiguration;
  commonData.FeatureLayerConfigurationId = defaultData.FeatureLayerConfigurationId;
  return placemark;
}

}  // namespace plom
