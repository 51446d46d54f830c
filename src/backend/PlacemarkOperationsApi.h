// Edits the attributes and the position of placemarks, and deletes placemarks.
#pragma once

#include "DataCollectionApiClient.h"

namespace plom {

class PlacemarkOperationsApi {
 public:
  PlacemarkOperationsApi(std::string apiDomain, SessionPtr executionContext);

  RoutineOf<JsonMap<AttributeInfoViewModel>> GetAttributesInfos(const FeatureLayerAddress& layer) const;
  Routine UpdatePlacemarkAttributes(const FeatureLayerAddress& layer, const std::string& placemarkId,
                                    std::vector<KeyValue> attributeChanges) const;
  Routine EditPosition(const FeatureLayerAddress& layer, const std::string& placemarkId,
                       const GeometryDtoPtr& geometry) const;
  Routine DeletePlacemark(const FeatureLayerAddress& layer, const std::string& placemarkId) const;

 private:
  Routine SendPlacemarkChange(const char* urlTemplate, const FeatureLayerAddress& layer, const std::string& placemarkId,
                              std::string body,
                              const std::vector<RequiredArgument>& additionalRequiredArguments = {}) const;

  RestClient _client;
};

}  // namespace plom
