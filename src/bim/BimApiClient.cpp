/*
 * Fetches building models from the backend: the list of sources, the nodes near a point or in a
 * box, the files of nodes and the data of single elements. Each public method fills a URL template
 * and hands the request to a helper coroutine, which gets its own copy of the client and so does
 * not depend on the calling object. Lists and nodes go through SendAndParse(), files through
 * DownloadFile(), and both rely on SendAndCheckStatus() to turn a bad status into an exception.
 * Elements are read by the client itself, and a missing one becomes an empty record.
 */
#include "BimApiClient.h"

#include <atomic>

#include "Constants.h"
#include "HttpTaskFactory.h"
#include "LogManager.h"

namespace plom {
namespace {

// The names in braces are replaced by the parameters of the same name. {api-version} is not passed
// by the methods, but comes from the constructor.
constexpr const char* API_GET_BIM_SOURCES_LIST_URL =
    "/api/bim/{companySlug}/teams/{teamSlug}/sources?api-version={api-version}";
// The scene layers are missing here and in the template for a box, because RequestNodes() appends
// them, a batch at a time.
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
constexpr int MAX_DOWNLOAD_ATTEMPTS = 2;
// The first two bound the range of success: 200 to 299 pass, 300 does not.
constexpr int OK = 200, REDIRECTION = 300, NOT_FOUND = 404;

// The logger is created at the first call, not at program start, so it does not depend on the
// order in which static objects are initialised.
ILog& Log() {
  static const LogPtr log = LogManager::GetLogger<BimApiClient>();
  return *log;
}

// Returns the response, or throws RequestFailure if its status is not 2xx.
Async<HttpResponsePtr> SendAndCheckStatus(HttpRequest request, SessionPtr sessionProperties, std::stop_token stop) {
  const HttpResponsePtr response = co_await HttpTaskFactory::CreateAuthorizedHttpTask(
      std::move(request), std::move(sessionProperties), std::move(stop));
  if (response->Status >= OK && response->Status < REDIRECTION) co_return response;
  const std::string statusText = Format("{0} {1}", response->Status, StatusText(response->Status));
  Log().LogError(statusText);
  // The response travels with the exception, so a caller can still read the status and the body.
  throw RequestFailure(ErrorReason("The server answered " + statusText + "."), response);
}

// Sends a request and parses the response. If an argument is missing, does not throw, but returns a failed operation.
template <class T>
Async<T> SendAndParse(RestClient client, RestRequest restRequest, std::stop_token stop) {
  // Takes its arguments by value, as the coroutine may outlive the caller's variables. Build()
  // runs inside it, so what it throws ends up in the returned operation.
  HttpRequest request = client.Build(std::move(restRequest));
  const HttpResponsePtr response =
      co_await SendAndCheckStatus(std::move(request), client.SessionProperties(), std::move(stop));
  co_return ParseResponse<T>(response->Body);
}

// Requests the nodes of these scene layers. Sends several requests for many layers, as some servers refuse URLs of
// 2,048 characters or more. A node is returned without its metadata if Metadata->NodeType is missing or unknown.
Async<std::vector<BimNodeViewModel>> RequestNodes(RestClient client, RestRequest restRequest,
                                                  std::vector<Guid> sceneLayers, std::stop_token stop) {
  // An entry is "&sceneLayers=" with 13 characters and an id, usually with 36. 30 * 49 = 1,470
  // characters leave 578 of the 2,048 for the address and the other parameters.
  constexpr std::size_t MAX_LAYERS_PER_REQUEST = 30;
  // Makes Build() fail with this message if the list is empty. The ids themselves get into the URL
  // further down.
  restRequest.RequiredArguments.emplace_back("sceneLayers", sceneLayers, "At least one 'sceneLayers' required");
  std::vector<BimNodeViewModel> nodes;
  std::size_t requestedLayerCount = 0;
  // Runs at least once, so that an empty list reaches the check in Build() instead of returning no
  // nodes without an error. 65 layers give batches of 30, 30 and 5.
  do {
    RestRequest batchRequest = restRequest;
    // batchEnd is computed once per batch. In the loop condition it would move on together with
    // requestedLayerCount.
    for (const std::size_t batchEnd = std::min(requestedLayerCount + MAX_LAYERS_PER_REQUEST, sceneLayers.size());
         requestedLayerCount < batchEnd; ++requestedLayerCount)
      batchRequest.UrlTemplate += "&sceneLayers=" + sceneLayers[requestedLayerCount].Text();
    // The batches are requested one after the other, and if one fails, the whole call fails and
    // the nodes collected so far are dropped. The results are joined in this order, without a
    // search for duplicates.
    auto batchNodes = co_await SendAndParse<std::vector<BimNodeViewModel>>(client, std::move(batchRequest), stop);
    std::ranges::move(batchNodes, std::back_inserter(nodes));
  } while (requestedLayerCount < sceneLayers.size());
  for (BimNodeViewModel& node : nodes) {
    if (!node.Metadata) continue;
    const auto nodeType = node.Metadata->NodeType;
    // Converts the value to text and back: a type that is not known here does not survive this.
    if (nodeType && ParseEnum<BimNodeType>(ToText(*nodeType))) continue;
    Log().LogWarning("Attempt to deserialize unsupported bim node metadata.");
    node.Metadata.reset();
  }
  co_return nodes;
}

// Reports the progress of a download on the main thread, at most once a frame.
class DownloadProgress : public std::enable_shared_from_this<DownloadProgress> {
 public:
  DownloadProgress(std::string compositeId, ProgressTrackerDelegate onProgress)
      : _compositeId(std::move(compositeId)), _onProgress(std::move(onProgress)) {}

  // Touches just atomic members and leaves the callback to the main thread, so it can be called
  // from a network thread. Without a known total there is no ratio to report.
  void OnBytesReceived(std::uint64_t bytes, std::uint64_t totalBytes) {
    if (totalBytes == 0) return;
    _downloadedRatio = static_cast<float>(static_cast<double>(bytes) / static_cast<double>(totalBytes));
    // If a report is already waiting, it will read the new ratio itself. When 10%, 20% and 30%
    // arrive before the main thread gets to it, it reports 30% once.
    if (_isReportPosted.exchange(true)) return;
    // The shared pointer keeps this object alive until the report has run, even if DownloadFile()
    // has ended by then.
    PostToMainThread([self = shared_from_this()] {
      // Cleared before the ratio is read. In the other order, a ratio stored between the two steps
      // would post no report and could be lost.
      self->_isReportPosted = false;
      self->ReportDownloadedRatio(std::min(self->_downloadedRatio.load(), 1.0f));
    });
  }
  // Stays silent after End(), so a report that was still waiting cannot reach a caller whose
  // download is over.
  void ReportDownloadedRatio(float ratio) const {
    if (!_hasDownloadEnded && _onProgress) _onProgress(_compositeId, ratio);
  }
  void End() { _hasDownloadEnded = true; }

 private:
  const std::string _compositeId;
  const ProgressTrackerDelegate _onProgress;
  std::atomic<float> _downloadedRatio = 0;
  std::atomic<bool> _isReportPosted = false;
  // Not atomic, unlike the two members above, so End() and ReportDownloadedRatio() have to run on
  // the same thread.
  bool _hasDownloadEnded = false;
};

Async<BytesPtr> DownloadFile(RestClient client, RestRequest restRequest, std::string compositeId,
                             ProgressTrackerDelegate onProgress, std::stop_token stop) {
  HttpRequest request = client.Build(std::move(restRequest));
  request.ConnectTimeoutSeconds = 0;
  request.IdleTimeoutSeconds = DOWNLOAD_IDLE_TIMEOUT;
  request.RedirectHeaders = HttpHeaders{{"Cache-control", "no-cache"}};  // the redirect's server gets no access token
  const auto downloadProgress = std::make_shared<DownloadProgress>(std::move(compositeId), std::move(onProgress));
  // A shared_ptr calls its deleter even for a null pointer, which a unique_ptr does not. End()
  // thus runs on every way out of the coroutine, including exceptions.
  const std::shared_ptr<void> endProgressOnExit(nullptr, [downloadProgress](void*) { downloadProgress->End(); });
  request.OnDownloadProgress = [downloadProgress](std::uint64_t bytes, std::uint64_t total) {
    downloadProgress->OnBytesReceived(bytes, total);
  };

  // The count falls just after a lost connection: the first one logs "1 left" and tries again, the
  // second logs "0 left" and leads to the exception below the loop.
  for (int attemptsLeft = MAX_DOWNLOAD_ATTEMPTS; attemptsLeft > 0;) {
    try {
      // The request is copied and not moved, as a second attempt needs it unchanged.
      const HttpResponsePtr response = co_await SendAndCheckStatus(request, client.SessionProperties(), stop);
      // Reports the end even if the total size was unknown and no ratio was reported before. It
      // has to come before the return, where End() silences the progress.
      downloadProgress->ReportDownloadedRatio(1);
      // Points to the body but shares ownership of the whole response, so a large file is not
      // copied. The response lives as long as the returned pointer.
      co_return BytesPtr(response, &response->Body);
    } catch (...) {
      // Trying again can help against a lost connection. Other failures, such as a bad status, go
      // to the caller at once.
      if (!IsConnectionLost(std::current_exception())) throw;
    }
    --attemptsLeft;
    Log().LogWarningFormat("Retry {0} ({1} left)", request.Url, attemptsLeft);
  }
  throw NoResponse("Connection timed out. Retry attempts exceed.", HttpOutcome::ConnectionTimedOut);
}

// Lists each parameter as a required argument too, so Build() can refuse a request with a missing
// value before anything is sent.
RestRequest CreateRestRequest(const char* resource, const RestParameters& parameters) {
  RestRequest restRequest{.UrlTemplate = resource, .Parameters = parameters};
  for (const auto& [name, value] : parameters) restRequest.RequiredArguments.emplace_back(name, value);
  return restRequest;
}

// Treats status 404 as an element without data: the caller gets a record with just the id instead
// of an exception.
RoutineOf<BimElementDataViewModel> LoadElementOrEmpty(RoutineOf<BimElementDataViewModel> elementRequest,
                                                      std::string elementId) {
  const auto elementTask = AsTask(std::move(elementRequest));
  co_yield elementTask.Run();
  BimElementDataViewModel elementData{.Id = elementId};
  // Result() throws what went wrong in the request, so the try block has to be here and not around
  // Run().
  try {
    elementData = elementTask.Result();
  } catch (const RequestFailure& failure) {
    if (failure.Status() != NOT_FOUND) throw;
  }
  // Placed after the handler because a coroutine must not suspend inside a catch block.
  co_yield elementData;
}

}  // namespace

// The version is a default parameter of the client, so it fills {api-version} in all the templates
// above.
BimApiClient::BimApiClient(std::string apiDomain, SessionPtr executionContext)
    : _client(std::move(apiDomain), std::move(executionContext),
              {{"api-version", std::string(Constants::API_VERSION)}}) {}

Async<std::vector<BimSourceViewModel>> BimApiClient::GetBimSourcesListAsync(std::string companySlug,
                                                                            std::string teamSlug,
                                                                            std::stop_token stop) const {
  return SendAndParse<std::vector<BimSourceViewModel>>(
      _client, CreateRestRequest(API_GET_BIM_SOURCES_LIST_URL, {{"companySlug", companySlug}, {"teamSlug", teamSlug}}),
      std::move(stop));
}

// Searches a circle, given by its centre and a radius in metres. The overload below searches a box
// instead. Both need at least one scene layer, or the returned operation fails.
Async<std::vector<BimNodeViewModel>> BimApiClient::GetSceneLayerNodesAsync(
    std::string companySlug, std::string teamSlug, std::string dataSourceSlug, GeoCoordinate centre,
    double radiusInMeters, std::vector<Guid> sceneLayers, std::stop_token stop) const {
  return RequestNodes(
      _client,
      CreateRestRequest(API_GET_SCENE_LAYER_NODES_URL, {{"companySlug", companySlug},
                                                        {"teamSlug", teamSlug},
                                                        {"dataSourceSlug", dataSourceSlug},
                                                        {"latitude", NumberText(centre.Latitude)},
                                                        {"longitude", NumberText(centre.Longitude)},
                                                        {"radiusInMeters", NumberText(radiusInMeters)}}),
      std::move(sceneLayers), std::move(stop));
}

// The corners are sent as four separate numbers, and the flag as the text "True" or "False".
Async<std::vector<BimNodeViewModel>> BimApiClient::GetSceneLayerNodesAsync(
    std::string companySlug, std::string teamSlug, std::string dataSourceSlug, GeoBoundingBox box,
    std::vector<Guid> sceneLayers, bool ignoreRangeExtension, std::stop_token stop) const {
  return RequestNodes(_client,
                      CreateRestRequest(API_GET_SCENE_LAYER_NODES_INBBOX_URL,
                                        {{"companySlug", companySlug},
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
  // Built in a statement of its own, because compositeId is moved away in the call below. In one
  // expression the request could get an empty id.
  RestRequest restRequest = CreateRestRequest(API_GET_NODE_RESOURCE_URL, {{"companySlug", companySlug},
                                                                          {"teamSlug", teamSlug},
                                                                          {"compositeId", compositeId},
                                                                          {"resourceType", ToText(resourceType)}});
  return DownloadFile(_client, std::move(restRequest), std::move(compositeId), std::move(progressTracker),
                      std::move(stop));
}

RoutineOf<BimElementDataViewModel> BimApiClient::GetElementData(const std::string& companySlug,
                                                                const std::string& teamSlug,
                                                                const std::string& compositeId,
                                                                const std::string& elementId) const {
  RestRequest restRequest = CreateRestRequest(
      API_GET_ELEMENT_DATA_URL,
      {{"companySlug", companySlug}, {"teamSlug", teamSlug}, {"compositeId", compositeId}, {"elementId", elementId}});
  // The id is passed on by value and the request has its own copies, so the routine can run after
  // the caller's strings are gone.
  return LoadElementOrEmpty(_client.Read<BimElementDataViewModel>(std::move(restRequest)), elementId);
}

}  // namespace plom
