#include "PlacemarkOperationsApi.h"

#include "LogManager.h"

namespace plom {
namespace {

constexpr const char* GET_ATTRIBUTES_INFOS_URL =
    "/companies/{companySlug}/teams/{teamSlug}/sources/{dataSourceSlug}/layer/{featureLayerId}/attributesinfo"
    "?api-version={api-version}";
constexpr const char* API_EDIT_PLACEMARK_ATTRIBUTES =
    "/companies/{companySlug}/teams/{teamSlug}/sources/{dataSourceSlug}/layer/{featureLayerId}/placemarks/{placemarkId}"
    "/attributes?api-version={api-version}";
constexpr const char* API_EDIT_PLACEMARK_POSITION =
    "/companies/{companySlug}/teams/{teamSlug}/sources/{dataSourceSlug}/layer/{featureLayerId}/placemarks/{placemarkId}"
    "/position?api-version={api-version}";
constexpr const char* DELETE_PLACEMARK_URL =
    "/companies/{companySlug}/teams/{teamSlug}/sources/{dataSourceSlug}/layer/{featureLayerId}/placemarks/{placemarkId}"
    "/deletions?api-version={api-version}";

}  // namespace

PlacemarkOperationsApi::PlacemarkOperationsApi(std::string apiDomain, SessionPtr executionContext)
    : _client(std::move(apiDomain), std::move(executionContext),
              ApiVersionParameter(*LogManager::GetLogger<PlacemarkOperationsApi>())) {}

RoutineOf<JsonMap<AttributeInfoViewModel>> PlacemarkOperationsApi::GetAttributesInfos(
    const FeatureLayerAddress& layer) const {
  return _client.Read<JsonMap<AttributeInfoViewModel>>({.UrlTemplate = GET_ATTRIBUTES_INFOS_URL,
                                                        .RequiredArguments = layer.RequiredArguments(),
                                                        .Parameters = layer.UrlParameters()});
}

Routine PlacemarkOperationsApi::UpdatePlacemarkAttributes(const FeatureLayerAddress& layer,
                                                          const std::string& placemarkId,
                                                          std::vector<KeyValue> attributeChanges) const {
  return SendPlacemarkChange(API_EDIT_PLACEMARK_ATTRIBUTES, layer, placemarkId,
                             ToJson(EditAttributeViewModel{std::move(attributeChanges)}));
}

Routine PlacemarkOperationsApi::EditPosition(const FeatureLayerAddress& layer, const std::string& placemarkId,
                                             const GeometryDtoPtr& geometry) const {
  return SendPlacemarkChange(API_EDIT_PLACEMARK_POSITION, layer, placemarkId, ToJson(EditPositionViewModel{geometry}),
                             {{"geometry", geometry}});
}

Routine PlacemarkOperationsApi::DeletePlacemark(const FeatureLayerAddress& layer,
                                                const std::string& placemarkId) const {
  return SendPlacemarkChange(DELETE_PLACEMARK_URL, layer, placemarkId, {});
}

Routine PlacemarkOperationsApi::SendPlacemarkChange(
    const char* urlTemplate, const FeatureLayerAddress& layer, const std::string& placemarkId, std::string body,
    const std::vector<RequiredArgument>& additionalRequiredArguments) const {
  auto requiredArguments = layer.RequiredArguments();
  requiredArguments.emplace_back("placemarkId", placemarkId);
  requiredArguments.insert(requiredArguments.end(), additionalRequiredArguments.begin(),
                           additionalRequiredArguments.end());
  auto urlParameters = layer.UrlParameters();
  urlParameters.emplace_back("placemarkId", placemarkId);
  return _client.Send({.Method = "POST",
                       .UrlTemplate = urlTemplate,
                       .RequiredArguments = std::move(requiredArguments),
                       .Parameters = std::move(urlParameters),
                       .Body = std::move(body)});
}

}  // namespace plom
