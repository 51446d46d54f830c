// Templates for new placemarks, and placemarks made from them.
#pragma once

#include "RestClient.h"
#include "Templates.h"

namespace plom {

// A feature layer of a company's data source: where placemarks are created and edited.
struct FeatureLayerAddress {
  std::string CompanySlug;
  std::string TeamSlug;
  std::string DataSourceSlug;
  Guid FeatureLayerConfigurationId;

  RestParameters Parameters() const;
  std::vector<RequiredArgument> Required() const;  // all of it
};

class DataCollectionApiClient {
 public:
  DataCollectionApiClient(std::string apiDomain, SessionPtr executionContext);

  RoutineOf<std::vector<TemplatePtr>> GetTemplates(const std::string& companySlug, const std::string& teamSlug) const;

  // The new placemark's id. The given id is the template's.
  RoutineOf<ValueViewModel<std::string>> CreatePlacemark(const FeatureLayerAddress& layer,
                                                         const std::string& placemarkId,
                                                         std::vector<KeyValue> attributes,
                                                         const GeometryDtoPtr& geometry) const;

 private:
  RestClient _client;
};

}  // namespace plom
