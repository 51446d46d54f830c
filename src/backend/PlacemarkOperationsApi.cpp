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
  return _client.Read<JsonMap<AttributeInfoViewModel>>(
      {.Resource = GET_ATTRIBUTES_INFOS_URL, .Required = layer.Required(), .Parameters = layer.Parameters()});
}

Routine PlacemarkOperationsApi::UpdatePlacemarkAttributes(const FeatureLayerAddress& layer,
                                                          const std::string& placemarkId,
                                                          std::vector<KeyValue> attributeChanges) const {
  return Post(API_EDIT_PLACEMARK_ATTRIBUTES, layer, placemarkId,
              ToJson(EditAttributeViewModel{std::move(attributeChanges)}));
}

Routine PlacemarkOperationsApi::EditPosition(const FeatureLayerAddress& layer, const std::string& placemarkId,
                                             const GeometryDtoPtr& geometry) const {
  return Post(API_EDIT_PLACEMARK_POSITION, layer, placemarkId, ToJson(EditPositionViewModel{geometry}),
              {{"geometry", geometry}});
}

Routine PlacemarkOperationsApi::DeletePlacemark(const FeatureLayerAddress& layer,
                                                const std::string& placemarkId) const {
  return Post(DELETE_PLACEMARK_URL, layer, placemarkId, {});
}

Routine PlacemarkOperationsApi::Post(const char* resource, const FeatureLayerAddress& layer,
                                     const std::string& placemarkId, std::string body,
                                     const std::vector<RequiredArgument>& alsoRequired) const {
  auto required = layer.Required();
  required.emplace_back("placemarkId", placemarkId);
  required.insert(required.end(), alsoRequired.begin(), alsoRequired.end());
  auto parameters = layer.Parameters();
  parameters.emplace_back("placemarkId", placemarkId);
  return _client.Send({.Method = "POST",
                       .Resource = resource,
                       .Required = std::move(required),
                       .Parameters = std::move(parameters),
                       .Body = std::move(body)});
}

}  // namespace plom
