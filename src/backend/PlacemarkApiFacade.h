// Loads complete placemark records and their images, and creates, edits and deletes placemarks. Caches records for 50
// minutes, and the most recently used images. Changes made through this class also reach the cached records.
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

  // Returns the cached record itself, not a copy, so the caller also sees later edits. Loads the record if it is not
  // cached, and throws RecordDeleted if it no longer exists.
  RoutineOf<PlacemarkFullPtr> GetPlacemark(const std::string& companySlug, const std::string& teamSlug,
                                           const std::string& dataSourceSlug, const std::string& placemarkId) const;

  // Loads the record from the server instead of the cache.
  RoutineOf<PlacemarkFullPtr> ReloadPlacemark(const FeatureLayerAddress& layer, const std::string& placemarkId) const;

  // Returns true if a record that was loaded at this time is too old for the cache.
  static bool IsRecordOutOfDate(const Moment& loadedAt);

  // Empties the cache of records, so that GetPlacemark loads each record from the server again.
  void ClearCachedRecords() const;

  // Creates a placemark from a template and returns the new placemark's id. Writes the new data to the record
  // `placemark`, and caches a copy of this record.
  // - placemarkId: the template's id
  // - geometry: sent to the server
  // - recordGeometry: written to the record. Pass it only if its heights differ from those of `geometry`.
  RoutineOf<ValueViewModel<std::string>> CreatePlacemark(const FeatureLayerAddress& layer,
                                                         const std::string& placemarkId,
                                                         std::vector<KeyValue> descriptionData,
                                                         AttributeValues dynamicProperties, PlacemarkFullPtr placemark,
                                                         GeometryDtoPtr geometry,
                                                         GeometryDtoPtr recordGeometry = nullptr) const;

  RoutineOf<JsonMap<AttributeInfoViewModel>> GetAttributesInfos(const FeatureLayerAddress& layer) const;
  Routine UpdatePlacemarkAttributes(const FeatureLayerAddress& layer, const std::string& placemarkId,
                                    std::vector<KeyValue> descriptionData, AttributeValues dynamicProperties,
                                    std::vector<KeyValue> changedAttributes) const;
  Routine EditPosition(const FeatureLayerAddress& layer, const std::string& placemarkId, GeometryDtoPtr geometry) const;
  // Also succeeds if the placemark has already been deleted.
  Routine DeletePlacemark(const FeatureLayerAddress& layer, const std::string& placemarkId) const;

  RoutineOf<TexturePtr> GetPlacemarkImage(const std::string& url) const;

 private:
  struct SharedState;  // shared with the running routines
  std::shared_ptr<SharedState> _sharedState;
};

}  // namespace plom
