/*
 * Lists placemark templates and posts new placemarks to a feature layer through one RestClient.
 * For a creation, the layer's address supplies both the values for the URL and a list of arguments
 * that must not be empty, to which the placemark id and the geometry are added. The geometry and
 * the attributes then travel as the JSON body.
 */
#include "DataCollectionApiClient.h"

#include "LogManager.h"

namespace plom {
namespace {

constexpr const char* API_FEATURELAYER_URL =
    "/companies/{companySlug}/teams/{teamSlug}/placemarktemplates?api-version={api-version}";
// The placeholders must match the keys in FeatureLayerAddress::UrlParameters, except
// {api-version}, whose value comes from the parameter that the constructor gives to the client.
constexpr const char* API_CREATE_PLACEMARK_URL =
    "/companies/{companySlug}/teams/{teamSlug}/sources/{dataSourceSlug}/layer/{featureLayerId}/placemarks"
    "?api-version={api-version}";

}  // namespace

RestParameters FeatureLayerAddress::UrlParameters() const {
  return {{"companySlug", CompanySlug},
          {"teamSlug", TeamSlug},
          {"dataSourceSlug", DataSourceSlug},
          {"featureLayerId", FeatureLayerConfigurationId.Text()}};
}

// Names the id after its member and keeps it as a Guid, whereas the URL needs it as text under the
// key featureLayerId. A new member that goes into the URL has to be added to both lists.
std::vector<RequiredArgument> FeatureLayerAddress::RequiredArguments() const {
  return {{"companySlug", CompanySlug},
          {"teamSlug", TeamSlug},
          {"dataSourceSlug", DataSourceSlug},
          {"featureLayerConfigurationId", FeatureLayerConfigurationId}};
}

DataCollectionApiClient::DataCollectionApiClient(std::string apiDomain, SessionPtr executionContext)
    : _client(std::move(apiDomain), std::move(executionContext),
              ApiVersionParameter(*LogManager::GetLogger<DataCollectionApiClient>())) {}

RoutineOf<std::vector<TemplatePtr>> DataCollectionApiClient::GetTemplates(const std::string& companySlug,
                                                                          const std::string& teamSlug) const {
  return _client.Read<std::vector<TemplatePtr>>(
      {.UrlTemplate = API_FEATURELAYER_URL, .Parameters = {{"companySlug", companySlug}, {"teamSlug", teamSlug}}});
}

RoutineOf<ValueViewModel<std::string>> DataCollectionApiClient::CreatePlacemark(const FeatureLayerAddress& layer,
                                                                                const std::string& placemarkId,
                                                                                std::vector<KeyValue> attributes,
                                                                                const GeometryDtoPtr& geometry) const {
  auto requiredArguments = layer.RequiredArguments();
  requiredArguments.emplace_back("placemarkId", placemarkId);
  requiredArguments.emplace_back("geometry", geometry);
  return _client.Read<ValueViewModel<std::string>>(
      {.Method = "POST",
       .UrlTemplate = API_CREATE_PLACEMARK_URL,
       .RequiredArguments = std::move(requiredArguments),
       .Parameters = layer.UrlParameters(),
       .Body = ToJson(NewPlacemarkCreateViewModel{geometry, std::move(attributes)})});
}

}  // namespace plom
