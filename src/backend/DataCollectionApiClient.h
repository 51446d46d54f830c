// Loads templates for new placemarks, and creates placemarks from them.
#pragma once

#include "RestClient.h"
#include "Templates.h"

namespace plom {

// Identifies the feature layer in which a placemark is created, edited or deleted.
struct FeatureLayerAddress {
  std::string CompanySlug;
  std::string TeamSlug;
  std::string DataSourceSlug;
  Guid FeatureLayerConfigurationId;

  RestParameters UrlParameters() const;
  std::vector<RequiredArgument> RequiredArguments() const;  // all four members: none may be empty
};

class DataCollectionApiClient {
 public:
  DataCollectionApiClient(std::string apiDomain, SessionPtr executionContext);

  RoutineOf<std::vector<TemplatePtr>> GetTemplates(const std::string& companySlug, const std::string& teamSlug) const;

  // Returns the new placemark's id. The parameter placemarkId is the template's id.
  RoutineOf<ValueViewModel<std::string>> CreatePlacemark(const FeatureLayerAddress& layer,
                                                         const std::string& placemarkId,
                                                         std::vector<KeyValue> attributes,
                                                         const GeometryDtoPtr& geometry) const;

 private:
  RestClient _client;
};

}  // namespace plom
