// The scene's one way to full placemark records and to their editing. It keeps records for 50 minutes and
// the images seen last, and the records in step with what is created, edited and deleted here.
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

  // The kept record itself, so later edits show in it. What is not on record any more is RecordDeleted.
  RoutineOf<PlacemarkFullPtr> GetPlacemark(const std::string& companySlug, const std::string& teamSlug,
                                           const std::string& dataSourceSlug, const std::string& placemarkId) const;

  // As the organisation has it now.
  RoutineOf<PlacemarkFullPtr> ReloadPlacemark(const FeatureLayerAddress& layer, const std::string& placemarkId) const;

  // Whether a record that was read then may have changed since.
  static bool IsOutOfDate(const Moment& readAt);

  // What has been read so far may be out of date: whoever looks at a record from now on reads it.
  void ClearCachedRecords() const;

  // The new id. The given id is the template's; the record is brought up to date with what was created, and a copy of
  // it is kept. Where the record counts heights otherwise than they are sent, the last geometry has them as it does.
  RoutineOf<ValueViewModel<std::string>> CreatePlacemark(const FeatureLayerAddress& layer,
                                                         const std::string& placemarkId,
                                                         std::vector<KeyValue> descriptionData,
                                                         AttributeValues dynamicProperties, PlacemarkFullPtr placemark,
                                                         GeometryDtoPtr geometry,
                                                         GeometryDtoPtr recorded = nullptr) const;

  RoutineOf<JsonMap<AttributeInfoViewModel>> GetAttributesInfos(const FeatureLayerAddress& layer) const;
  Routine UpdatePlacemarkAttributes(const FeatureLayerAddress& layer, const std::string& placemarkId,
                                    std::vector<KeyValue> descriptionData, AttributeValues dynamicProperties,
                                    std::vector<KeyValue> changedAttributes) const;
  Routine EditPosition(const FeatureLayerAddress& layer, const std::string& placemarkId, GeometryDtoPtr geometry) const;
  // Also succeeds when it has gone already.
  Routine DeletePlacemark(const FeatureLayerAddress& layer, const std::string& placemarkId) const;

  RoutineOf<TexturePtr> GetPlacemarkImage(const std::string& url) const;

 private:
  struct State;  // shared with the routines under way
  std::shared_ptr<State> _state;
};

}  // namespace plom
