#include "DataCollectionApiClient.h"

#include "LogManager.h"

namespace plom {
namespace {

constexpr const char* API_FEATURELAYER_URL =
    "/companies/{companySlug}/teams/{teamSlug}/placemarktemplates?api-version={api-version}";
constexpr const char* API_CREATE_PLACEMARK_URL =
    "/companies/{companySlug}/teams/{teamSlug}/sources/{dataSourceSlug}/layer/{featureLayerId}/placemarks"
    "?api-version={api-version}";

ILog& Log() {
  static const LogPtr log = LogManager::GetLogger<DataCollectionApiClient>();
  return *log;
}

}  // namespace

RestParameters FeatureLayerAddress::Parameters() const {
  return {{"companySlug", CompanySlug},
          {"teamSlug", TeamSlug},
          {"dataSourceSlug", DataSourceSlug},
          {"featureLayerId", FeatureLayerConfigurationId.Text()}};
}

std::vector<RequiredArgument> FeatureLayerAddress::Required() const {
  return {{"companySlug", CompanySlug},
          {"teamSlug", TeamSlug},
          {"dataSourceSlug", DataSourceSlug},
          {"featureLayerConfigurationId", FeatureLayerConfigurationId}};
}

DataCollectionApiClient::DataCollectionApiClient(std::string apiDomain, SessionPtr executionContext)
    : _client(std::move(apiDomain), std::move(executionContext), BackendVersion(Log())) {}

Routine DataCollectionApiClient::GetTemplates(const std::string& companySlug, const std::string& teamSlug) const {
  return _client.Read<std::vector<std::shared_ptr<PlacemarkCreationTemplateViewModel>>>(
      {.Resource = API_FEATURELAYER_URL, .Parameters = {{"companySlug", companySlug}, {"teamSlug", teamSlug}}});
}

Routine DataCollectionApiClient::CreatePlacemark(const FeatureLayerAddress& layer, const std::string& placemarkId,
                                                 std::vector<KeyValue> attributes,
                                                 const GeometryDtoPtr& geometry) const {
  auto required = layer.Required();
  required.emplace_back("placemarkId", placemarkId);
  required.emplace_back("geometry", geometry);
  return _client.Read<ValueViewModel<std::string>>(
      {.Method = "POST",
       .Resource = API_CREATE_PLACEMARK_URL,
       .Required = std::move(required),
       .Parameters = layer.Parameters(),
       .Body = ToJson(NewPlacemarkCreateViewModel{geometry, std::move(attributes)})});
}

}  // namespace plom
