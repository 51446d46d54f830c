// Requests the models of buildings from the backend: their sources, their nodes in an area, the files of a node, and
// the attributes of an element.
#pragma once

#include "BimRecords.h"
#include "GeoBoundingBox.h"
#include "RestClient.h"

namespace plom {

using BytesPtr = std::shared_ptr<const std::string>;
// Called on the main thread with the id of the node and the downloaded ratio, from 0 to 1.
using ProgressTrackerDelegate = std::function<void(const std::string& compositeId, float ratio)>;

class BimApiClient {
 public:
  BimApiClient(std::string apiDomain, SessionPtr executionContext);

  // These operations throw RequestFailure if the response has an error status, and NoResponse if there is no response.
  Async<std::vector<BimSourceViewModel>> GetBimSourcesListAsync(std::string companySlug, std::string teamSlug,
                                                                std::stop_token stop = {}) const;
  // Return the nodes of the given layers. At least one layer is required.
  Async<std::vector<BimNodeViewModel>> GetSceneLayerNodesAsync(std::string companySlug, std::string teamSlug,
                                                               std::string dataSourceSlug, GeoCoordinate centre,
                                                               double radiusInMeters, std::vector<Guid> sceneLayers,
                                                               std::stop_token stop = {}) const;
  Async<std::vector<BimNodeViewModel>> GetSceneLayerNodesAsync(std::string companySlug, std::string teamSlug,
                                                               std::string dataSourceSlug, GeoBoundingBox box,
                                                               std::vector<Guid> sceneLayers, bool ignoreRangeExtension,
                                                               std::stop_token stop = {}) const;
  // Downloads the mesh or the texture of a node. Retries once if the connection fails.
  Async<BytesPtr> GetNodeResourceAsync(std::string companySlug, std::string teamSlug, std::string compositeId,
                                       BimNodeResourceType resourceType, ProgressTrackerDelegate progressTracker = {},
                                       std::stop_token stop = {}) const;
  // Returns the attributes of an element, or no attributes if the server responds with status 404.
  RoutineOf<BimElementDataViewModel> GetElementData(const std::string& companySlug, const std::string& teamSlug,
                                                    const std::string& compositeId, const std::string& elementId) const;

 private:
  RestClient _client;
};

}  // namespace plom
