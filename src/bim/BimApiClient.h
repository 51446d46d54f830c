// Asks the backend for models round a place, their bytes, and what is known of their elements.
#pragma once

#include "BimRecords.h"
#include "GeoBoundingBox.h"
#include "RestClient.h"

namespace plom {

using BytesPtr = std::shared_ptr<const std::string>;
// On the main thread: the node, and how much of it is there, 0 to 1.
using ProgressTrackerDelegate = std::function<void(const std::string& compositeId, float share)>;

class BimApiClient {
 public:
  BimApiClient(std::string apiDomain, SessionPtr executionContext);

  // Each fails unless the server agrees, with RequestFailure, or NoResponse when there was none.
  Async<std::vector<BimSourceViewModel>> GetBimSourcesListAsync(std::string companySlug, std::string teamSlug,
                                                                std::stop_token stop = {}) const;
  // Nodes of the given layers, of which there must be one.
  Async<std::vector<BimNodeViewModel>> GetSceneLayerNodesAsync(std::string companySlug, std::string teamSlug,
                                                               std::string dataSourceSlug, GeoCoordinate centre,
                                                               double radiusInMeters, std::vector<Guid> sceneLayers,
                                                               std::stop_token stop = {}) const;
  Async<std::vector<BimNodeViewModel>> GetSceneLayerNodesAsync(std::string companySlug, std::string teamSlug,
                                                               std::string dataSourceSlug, GeoBoundingBox box,
                                                               std::vector<Guid> sceneLayers, bool ignoreRangeExtension,
                                                               std::stop_token stop = {}) const;
  // Tries again once when the connection fails.
  Async<BytesPtr> GetNodeResourceAsync(std::string companySlug, std::string teamSlug, std::string compositeId,
                                       BimNodeResourceType resourceType, ProgressTrackerDelegate progressTracker = {},
                                       std::stop_token stop = {}) const;
  // An element without attributes has none to show, which is no failure.
  RoutineOf<BimElementDataViewModel> GetElementData(const std::string& companySlug, const std::string& teamSlug,
                                                    const std::string& compositeId, const std::string& elementId) const;

 private:
  RestClient _client;
};

}  // namespace plom
