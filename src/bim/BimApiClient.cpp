#include "BimApiClient.h"

#include <atomic>

#include "Constants.h"
#include "HttpTaskFactory.h"
#include "LogManager.h"

namespace plom {
namespace {

constexpr const char* API_GET_BIM_SOURCES_LIST_URL =
    "/api/bim/{companySlug}/teams/{teamSlug}/sources?api-version={api-version}";
constexpr const char* API_GET_SCENE_LAYER_NODES_URL =
    "/api/bim/{companySlug}/teams/{teamSlug}/sources/{dataSourceSlug}/nodes?api-version={api-version}"
    "&latitude={latitude}&longitude={longitude}&radiusInMeters={radiusInMeters}";
constexpr const char* API_GET_SCENE_LAYER_NODES_INBBOX_URL =
    "/api/bim/{companySlug}/teams/{teamSlug}/sources/{dataSourceSlug}/nodes/inbbox?api-version={api-version}"
    "&minLatitude={minLatitude}&minLongitude={minLongitude}&maxLatitude={maxLatitude}&maxLongitude={maxLongitude}"
    "&ignoreRangeExtension={ignoreRangeExtension}";
constexpr const char* API_GET_NODE_RESOURCE_URL =
    "/api/bim/{companySlug}/teams/{teamSlug}/nodes/{compositeId}/resource/{resourceType}?api-version={api-version}";
constexpr const char* API_GET_ELEMENT_DATA_URL =
    "/api/bim/{companySlug}/teams/{teamSlug}/nodes/{compositeId}/elements/{elementId}?api-version={api-version}";

constexpr double DOWNLOAD_IDLE_TIMEOUT = 300;  // seconds
constexpr int DOWNLOAD_ATTEMPTS = 2;
constexpr int OK = 200, REDIRECTION = 300, NOT_FOUND = 404;

ILog& Log() {
  static const LogPtr log = LogManager::GetLogger<BimApiClient>();
  return *log;
}

// Returns the response, or throws RequestFailure if its status is not 2xx.
Async<HttpResponsePtr> SendChecked(HttpRequest request, SessionPtr session, std::stop_token stop) {
  const HttpResponsePtr response =
      co_await HttpTaskFactory::CreateAuthorizedHttpTask(std::move(request), std::move(session), std::move(stop));
  if (response->Status >= OK && response->Status < REDIRECTION) co_return response;
  const std::string status = Format("{0} {1}", response->Status, StatusText(response->Status));
  Log().LogError(status);
  throw RequestFailure(ErrorReason("The server answered " + status + "."), response);
}

// Sends a request and parses the response. If an argument is missing, the returned operation fails, not this call.
template <class T>
Async<T> Read(RestClient client, RestRequest call, std::stop_token stop) {
  HttpRequest request = client.Build(std::move(call));
  const HttpResponsePtr response = co_await SendChecked(std::move(request), client.Session(), std::move(stop));
  co_return ParseResponse<T>(response->Body);
}

// Reads the nodes of these scene layers. Many layers need several requests, as some servers refuse addresses of 2,048
// characters or more. If the NodeType in a node's metadata is missing or unknown, the metadata is removed.
Async<std::vector<BimNodeViewModel>> ReadNodes(RestClient client, RestRequest call, std::vector<Guid> sceneLayers,
                                               std::stop_token stop) {
  constexpr std::size_t MAX_LAYERS_PER_REQUEST = 30;
  call.Required.emplace_back("sceneLayers", sceneLayers, "At least one 'sceneLayers' required");
  std::vector<BimNodeViewModel> nodes;
  std::size_t requestedCount = 0;
  do {
    RestRequest partialCall = call;
    for (const std::size_t end = std::min(requestedCount + MAX_LAYERS_PER_REQUEST, sceneLayers.size());
         requestedCount < end; ++requestedCount)
      partialCall.Resource += "&sceneLayers=" + sceneLayers[requestedCount].Text();
    auto found = co_await Read<std::vector<BimNodeViewModel>>(client, std::move(partialCall), stop);
    std::ranges::move(found, std::back_inserter(nodes));
  } while (requestedCount < sceneLayers.size());
  for (BimNodeViewModel& node : nodes) {
    if (!node.Metadata) continue;
    const auto type = node.Metadata->NodeType;
    if (type && ParseEnum<BimNodeType>(ToText(*type))) continue;
    Log().LogWarning("Attempt to deserialize unsupported bim node metadata.");
    node.Metadata.reset();
  }
  co_return nodes;
}

// Reports the progress of a download on the main thread, at most once a frame.
class DownloadProgress : public std::enable_shared_from_this<DownloadProgress> {
 public:
  DownloadProgress(std::string compositeId, ProgressTrackerDelegate tracker)
      : _compositeId(std::move(compositeId)), _tracker(std::move(tracker)) {}

  void Report(std::uint64_t bytes, std::uint64_t totalBytes) {
    if (totalBytes == 0) return;
    _ratio = static_cast<float>(static_cast<double>(bytes) / static_cast<double>(totalBytes));
    if (_isPosted.exchange(true)) return;
    PostToMainThread([self = shared_from_this()] {
      self->_isPosted = false;
      self->Notify(std::min(self->_ratio.load(), 1.0f));
    });
  }
  void Notify(float ratio) const {
    if (!_hasEnded && _tracker) _tracker(_compositeId, ratio);
  }
  void End() { _hasEnded = true; }

 private:
  const std::string _compositeId;
  const ProgressTrackerDelegate _tracker;
  std::atomic<float> _ratio = 0;
  std::atomic<bool> _isPosted = false;
  bool _hasEnded = false;
};

Async<BytesPtr> Download(RestClient client, RestRequest call, std::string compositeId, ProgressTrackerDelegate tracker,
                         std::stop_token stop) {
  HttpRequest request = client.Build(std::move(call));
  request.ConnectTimeoutSeconds = 0;
  request.IdleTimeoutSeconds = DOWNLOAD_IDLE_TIMEOUT;
  request.RedirectHeaders = HttpHeaders{{"Cache-control", "no-cache"}};  // sends no identity to the storage server
  const auto progress = std::make_shared<DownloadProgress>(std::move(compositeId), std::move(tracker));
  const std::shared_ptr<void> endGuard(nullptr, [progress](void*) { progress->End(); });
  request.OnDownloadProgress = [progress](std::uint64_t bytes, std::uint64_t total) { progress->Report(bytes, total); };

  for (int attemptsLeft = DOWNLOAD_ATTEMPTS; attemptsLeft > 0;) {
    try {
      const HttpResponsePtr response = co_await SendChecked(request, client.Session(), stop);
      progress->Notify(1);
      co_return BytesPtr(response, &response->Body);
    } catch (...) {
      if (!IsConnectionLost(std::current_exception())) throw;
    }
    --attemptsLeft;
    Log().LogWarningFormat("Retry {0} ({1} left)", request.Url, attemptsLeft);
  }
  throw NoResponse("Connection timed out. Retry attempts exceed.", HttpOutcome::ConnectionTimedOut);
}

RestRequest Call(const char* resource, const RestParameters& parameters) {
  RestRequest call{.Resource = resource, .Parameters = parameters};
  for (const auto& [name, value] : parameters) call.Required.emplace_back(name, value);
  return call;
}

RoutineOf<BimElementDataViewModel> ReadElement(RoutineOf<BimElementDataViewModel> reading, std::string elementId) {
  const auto task = AsTask(std::move(reading));
  co_yield task.Run();
  BimElementDataViewModel element{.Id = elementId};
  try {
    element = task.Result();
  } catch (const RequestFailure& failure) {
    if (failure.Status() != NOT_FOUND) throw;
  }
  co_yield element;
}

}  // namespace

BimApiClient::BimApiClient(std::string apiDomain, SessionPtr executionContext)
    : _client(std::move(apiDomain), std::move(executionContext),
              {{"api-version", std::string(Constants::API_VERSION)}}) {}

Async<std::vector<BimSourceViewModel>> BimApiClient::GetBimSourcesListAsync(std::string companySlug,
                                                                            std::string teamSlug,
                                                                            std::stop_token stop) const {
  return Read<std::vector<BimSourceViewModel>>(
      _client, Call(API_GET_BIM_SOURCES_LIST_URL, {{"companySlug", companySlug}, {"teamSlug", teamSlug}}),
      std::move(stop));
}

Async<std::vector<BimNodeViewModel>> BimApiClient::GetSceneLayerNodesAsync(
    std::string companySlug, std::string teamSlug, std::string dataSourceSlug, GeoCoordinate centre,
    double radiusInMeters, std::vector<Guid> sceneLayers, std::stop_token stop) const {
  return ReadNodes(_client,
                   Call(API_GET_SCENE_LAYER_NODES_URL, {{"companySlug", companySlug},
                                                        {"teamSlug", teamSlug},
                                                        {"dataSourceSlug", dataSourceSlug},
                                                        {"latitude", NumberText(centre.Latitude)},
                                                        {"longitude", NumberText(centre.Longitude)},
                                                        {"radiusInMeters", NumberText(radiusInMeters)}}),
                   std::move(sceneLayers), std::move(stop));
}

Async<std::vector<BimNodeViewModel>> BimApiClient::GetSceneLayerNodesAsync(
    std::string companySlug, std::string teamSlug, std::string dataSourceSlug, GeoBoundingBox box,
    std::vector<Guid> sceneLayers, bool ignoreRangeExtension, std::stop_token stop) const {
  return ReadNodes(
      _client,
      Call(API_GET_SCENE_LAYER_NODES_INBBOX_URL, {{"companySlug", companySlug},
                                                  {"teamSlug", teamSlug},
                                                  {"dataSourceSlug", dataSourceSlug},
                                                  {"minLatitude", NumberText(box.Min().Latitude)},
                                                  {"minLongitude", NumberText(box.Min().Longitude)},
                                                  {"maxLatitude", NumberText(box.Max().Latitude)},
                                                  {"maxLongitude", NumberText(box.Max().Longitude)},
                                                  {"ignoreRangeExtension", ignoreRangeExtension ? "True" : "False"}}),
      std::move(sceneLayers), std::move(stop));
}

Async<BytesPtr> BimApiClient::GetNodeResourceAsync(std::string companySlug, std::string teamSlug,
                                                   std::string compositeId, BimNodeResourceType resourceType,
                                                   ProgressTrackerDelegate progressTracker,
                                                   std::stop_token stop) const {
  RestRequest call = Call(API_GET_NODE_RESOURCE_URL, {{"companySlug", companySlug},
                                                      {"teamSlug", teamSlug},
                                                      {"compositeId", compositeId},
                                                      {"resourceType", ToText(resourceType)}});
  return Download(_client, std::move(call), std::move(compositeId), std::move(progressTracker), std::move(stop));
}

RoutineOf<BimElementDataViewModel> BimApiClient::GetElementData(const std::string& companySlug,
                                                                const std::string& teamSlug,
                                                                const std::string& compositeId,
                                                                const std::string& elementId) const {
  RestRequest call = Call(
      API_GET_ELEMENT_DATA_URL,
      {{"companySlug", companySlug}, {"teamSlug", teamSlug}, {"compositeId", compositeId}, {"elementId", elementId}});
  return ReadElement(_client.Read<BimElementDataViewModel>(std::move(call)), elementId);
}

}  // namespace plom
