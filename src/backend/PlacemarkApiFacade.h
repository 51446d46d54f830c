// Loads complete placemark records and their images, and creates, edits and deletes placemarks. Caches records for 50
// minutes, and the images used last. Changes that are made here also reach the cached records.
#pragma once

#include "CompaniesApiClient.h"
#include "Component.h"
#include "Moment.h"
#include "PlacemarkOperationsApi.h"
#include "Texture.h"

namespace plom {

class PlacemarkApiFacade : public Component {
 public:
  PlacemarkApiFacade(const std::string& backendServerUrl, const SessionPtr& executionContext);

  // Returns the cached record itself, not a copy, so later edits show in it. Loads the record if it is not cached, and
  // throws RecordDeleted if it no longer exists.
  RoutineOf<PlacemarkFullPtr> GetPlacemark(const std::string& companySlug, const std::string& teamSlug,
                                           const std::string& dataSourceSlug, const std::string& placemarkId) const;

  // Loads the record from the server instead of the cache.
  RoutineOf<PlacemarkFullPtr> ReloadPlacemark(const FeatureLayerAddress& layer, const std::string& placemarkId) const;

  // Returns true if the cache no longer returns a record that was loaded at this moment.
  static bool IsOutOfDate(const Moment& loadedAt);

  // Empties the cache, so that GetPlacemark loads each record from the server again.
  void ClearCachedRecords() const;

  // Creates a placemark from a template and returns its new id. The parameter placemarkId is the template's id. Writes
  // the new data to the given record and caches a copy of it. Pass storedGeometry only if the record stores other
  // heights than the request has: it is the same geometry with the record's heights.
  RoutineOf<ValueViewModel<std::string>> CreatePlacemark(const FeatureLayerAddress& layer,
                                                         const std::string& placemarkId,
                                                         std::vector<KeyValue> descriptionData,
                                                         AttributeValues dynamicProperties, PlacemarkFullPtr placemark,
                                                         GeometryDtoPtr geometry,
                                                         GeometryDtoPtr storedGeometry = nullptr) const;

  RoutineOf<JsonMap<AttributeInfoViewModel>> GetAttributesInfos(const FeatureLayerAddress& layer) const;
  Routine UpdatePlacemarkAttributes(const FeatureLayerAddress& layer, const std::string& placemarkId,
                                    std::vector<KeyValue> descriptionData, AttributeValues dynamicProperties,
                                    std::vector<KeyValue> changedAttributes) const;
  Routine EditPosition(const FeatureLayerAddress& layer, const std::string& placemarkId, GeometryDtoPtr geometry) const;
  // Also succeeds if the placemark is deleted already.
  Routine DeletePlacemark(const FeatureLayerAddress& layer, const std::string& placemarkId) const;

  RoutineOf<TexturePtr> GetPlacemarkImage(const std::string& url) const;

 private:
  struct State;  // shared with the running routines
  std::shared_ptr<State> _state;
};

}  // namespace plom
