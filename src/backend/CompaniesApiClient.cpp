/*
 * Builds the requests to the company API: companies, placemark searches, single placemarks,
 * attachments, notes, inspection results and receiver accuracy. Simple calls fill a URL template
 * and let the client send the request and, where a value is returned, read it from the response.
 * The searches in a radius or a box share BuildSearchRequest and then one of two routines, which
 * wait for the response, parse it on a pool thread or on the main thread, and drop placemarks that
 * have no geometry. The client adds the API version to the requests, so the methods don't set it.
 */
#include "CompaniesApiClient.h"

#include "HttpCoroutineFactory.h"
#include "LogManager.h"

namespace plom {
namespace {

constexpr const char* API_COMPANY_URL =
    "/api/companies/{companySlug}?fields={field}&teamSlug={teamSlug}&api-version={api-version}";
constexpr const char* API_COMPANIES_URL = "/api/companies?fields={field}&api-version={api-version}";
// The two search templates call the company {slug}, unlike the other templates, which use
// {companySlug}. BuildSearchRequest sets the parameter under this name.
constexpr const char* API_PLACEMARKS_BY_RADIUS_URL =
    "/api/companies/{slug}/teams/{teamSlug}/placemarks/inradius?api-version={api-version}";
constexpr const char* API_PLACEMARKS_BY_BBOX_URL =
    "/api/companies/{slug}/teams/{teamSlug}/placemarks/inbbox?api-version={api-version}";
constexpr const char* API_PLACEMARK_BY_ID_URL =
    "/api/companies/{companySlug}/teams/{teamSlug}/datasources/{dataSourceSlug}/placemarks/{placemarkId}"
    "?api-version={api-version}";
constexpr const char* API_REPORT_CREATE_URL =
    "/api/reports?companySlug={companySlug}&teamSlug={teamSlug}&api-version={api-version}";
constexpr const char* API_CREATE_PLACEMARK_URL = "/api/companies/{companySlug}/placemarks?api-version={api-version}";
constexpr const char* API_CREATE_INSPECTION_RESULT_URL =
    "/api/companies/{companySlug}/inspection?api-version={api-version}";
constexpr const char* API_GET_GNSS_ACCURACY_URL = "/api/gnssdevices/getaccuracy?name={name}&api-version={api-version}";
constexpr const char* API_ATTACHMENTS_WITH_PLACEMARK =
    "api/companies/{companySlug}/teams/{teamSlug}/datasources/{dataSourceSlug}/layers/{featureLayerConfigurationId}"
    "/placemarks/{placemarkId}/attachments?api-version={api-version}";
constexpr const char* API_ATTACHMENTS_FILE =
    "api/companies/{companySlug}/teams/{teamSlug}/datasources/{dataSourceSlug}/layers/{featureLayerConfigurationId}"
    "/placemarks/{placemarkId}/attachments/{attachmentId}?api-version={api-version}";
constexpr const char* API_SEARCH_PLACEMARK_BY_TEXT =
    "/api/companies/{companySlug}/teams/{teamSlug}/placemarks/search?api-version={api-version}&searchText={searchText}";

constexpr const char* RADIUS_SEARCH_LOG_FORMAT = "Get {0} placemarks in radius with data size {1}";
constexpr const char* BBOX_SEARCH_LOG_FORMAT = "Get {0} placemarks in bounding box with data size {1}";

// The required arguments are checked under the names that callers know, while the parameters use
// the names of the placeholders; hence "companySlug" in one list and "slug" in the other. The
// request is a POST only because the search criteria are in the body. It changes nothing on the
// server, so it is marked as idempotent.
RestRequest BuildSearchRequest(const char* urlTemplate, const std::string& companySlug, const std::string& teamSlug,
                               std::string body) {
  return {.Method = "POST",
          .UrlTemplate = urlTemplate,
          .RequiredArguments = {{"companySlug", companySlug}, {"teamSlug", teamSlug}},
          .Parameters = {{"slug", companySlug}, {"teamSlug", teamSlug}},
          .Body = std::move(body),
          .IsIdempotent = true};
}

// Removes null records and placemarks with an empty multi-geometry, because a single one of them would make loading
// fail for all placemarks of the response.
void RemovePlacemarksWithoutGeometry(PlacemarkList<PlacemarkBaseDataViewModel>& placemarks, ILog& log) {
  std::erase_if(placemarks, [&](const PlacemarkPtr& placemark) {
    if (placemark && !placemark->IsGeometryEmpty()) return false;
    // A null record has no id, so "without data" stands in for it, both in the log and in
    // SkippedIds.
    const std::string skippedId = placemark ? placemark->Id : "without data";
    log.LogWarningFormat("Placemark {0} is left out: it has no geometry.", skippedId);
    // BoxSearch adds the skipped ids to the number of records. Without them, a full response would
    // seem to be below the limit, and its box might not be divided.
    placemarks.SkippedIds.push_back(skippedId);
    return true;
  });
}

// Runs on the main thread or on a pool thread, depending on the caller, so it must use nothing but
// its arguments. Count stays as the service sent it and isn't lowered for the placemarks that are
// removed.
PlacemarksSearchResultPtr ParseSearchResult(const std::string& jsonResponse, ILog& log) {
  const auto result = std::make_shared<PlacemarksSearchResult>(ParseResponse<PlacemarksSearchResult>(jsonResponse));
  RemovePlacemarksWithoutGeometry(result->PlacemarkBaseDataList, log);
  return result;
}

// Sends an authorized request that fails if no connection is ready within HttpRequest::ConnectTimeoutSeconds.
// RestClient::Send has no such timeout. If a required argument is missing, the routine throws when it runs, not when it
// is created.
RoutineOf<HttpResponsePtr> SendWithConnectTimeout(RestClient client, RestRequest request) {
  // client and request are taken by value, because the routine runs after its caller has returned;
  // references to the caller's temporary objects would dangle.
  const auto sendTask = AsTask(HttpCoroutineFactory::CreateAuthorizedHttpCoroutine(client.Build(std::move(request)),
                                                                                   client.SessionProperties()));
  co_yield sendTask.Run();
  co_yield sendTask.Result();
}

// Does not parse on the main thread, because parsing thousands of placemarks takes longer than a frame.
RoutineOf<PlacemarksSearchResultPtr> SearchAndParseOnPoolThread(RoutineOf<HttpResponsePtr> searchRequest, LogPtr log,
                                                                const char* logFormat) {
  const auto searchTask = AsTask(std::move(searchRequest));
  co_yield searchTask.Run();
  // The job holds its own copies of the response and log pointers, so both stay alive for as long
  // as it parses, even if this routine is destroyed before.
  const auto parseJob =
      RunJob([response = searchTask.Result(), log] { return ParseSearchResult(response->Body, *log); });
  // Waits for the job without blocking the main thread. Its result may be read only after this.
  co_yield Operation(parseJob);
  PlacemarksSearchResultPtr result;
  try {
    result = parseJob->Result();
  } catch (...) {
    // A parsing error reaches the caller as an AsyncFailure that carries the reason, with the
    // original exception nested inside. Code that catches a specific JSON error must therefore
    // look into the nested exception.
    std::throw_with_nested(AsyncFailure(ErrorReason(std::current_exception())));
  }
  log->LogInfoFormat(logFormat, result->Count, result->ReturnedPlacemarkSize);
  co_yield result;
}

// Parses in the routine itself, so a large response holds up the frame. Errors from parsing arrive
// here as they were thrown, without the AsyncFailure of the pool variant.
RoutineOf<PlacemarksSearchResultPtr> SearchAndParseOnMainThread(RoutineOf<HttpResponsePtr> searchRequest, LogPtr log,
                                                                const char* logFormat) {
  const auto searchTask = AsTask(std::move(searchRequest));
  co_yield searchTask.Run();
  const PlacemarksSearchResultPtr result = ParseSearchResult(searchTask.Result()->Body, *log);
  log->LogInfoFormat(logFormat, result->Count, result->ReturnedPlacemarkSize);
  co_yield result;
}

}  // namespace

// Members are initialised in the order of their declaration in the class, not in the order of this
// list. _log must be declared before _client, because ApiVersionParameter already uses the logger.
CompaniesApiClient::CompaniesApiClient(std::string apiDomain, SessionPtr executionContext)
    : _log(LogManager::GetLogger<CompaniesApiClient>()),
      _client(std::move(apiDomain), std::move(executionContext), ApiVersionParameter(*_log)) {}

RoutineOf<std::vector<CompanyPtr>> CompaniesApiClient::GetCompanies() const {
  // The field is empty here, whereas GetCompany asks for "Layers".
  return _client.Read<std::vector<CompanyPtr>>({.UrlTemplate = API_COMPANIES_URL, .Parameters = {{"field", ""}}});
}

// Both arguments are required. They are checked as "slug" and "team", but fill the placeholders
// {companySlug} and {teamSlug}.
RoutineOf<CompanyPtr> CompaniesApiClient::GetCompany(const std::string& slug, const std::string& team) const {
  return _client.Read<CompanyPtr>({.UrlTemplate = API_COMPANY_URL,
                                   .RequiredArguments = {{"slug", slug}, {"team", team}},
                                   .Parameters = {{"companySlug", slug}, {"field", "Layers"}, {"teamSlug", team}}});
}

// This method isn't a coroutine itself: search is converted to JSON during the call, so the caller
// may change or destroy it before the routine runs.
RoutineOf<PlacemarksSearchResultPtr> CompaniesApiClient::GetPlacemarksInRadiusDelayed(
    const std::string& companySlug, const std::string& teamSlug, const PlacemarkSearchInRadiusRequest& search) const {
  return SearchAndParseOnPoolThread(
      _client.Send(BuildSearchRequest(API_PLACEMARKS_BY_RADIUS_URL, companySlug, teamSlug, ToJson(search))), _log,
      RADIUS_SEARCH_LOG_FORMAT);
}

// Searches in the given layers only. An id that isn't a valid Guid throws std::invalid_argument
// from the call itself, before a routine exists, so a caller that only handles failures of the
// routine would miss it.
RoutineOf<PlacemarksSearchResultPtr> CompaniesApiClient::GetPlacemarksInRadius(
    const std::string& companySlug, const std::string& teamSlug, PlacemarkSearchInRadiusRequest search,
    const std::vector<std::string>& layers) const {
  // Replaces layers that the caller may have set in search. If layers is empty, the request holds
  // an empty list, which isn't the same as a list that isn't set.
  search.Layers.emplace();
  for (const std::string& layerIdText : layers) {
    const auto layerId = Guid::Parse(layerIdText);
    if (!layerId) throw std::invalid_argument("\"" + layerIdText + "\" is not a layer id.");
    search.Layers->push_back(*layerId);
  }
  return SearchAndParseOnMainThread(
      _client.Send(BuildSearchRequest(API_PLACEMARKS_BY_RADIUS_URL, companySlug, teamSlug, ToJson(search))), _log,
      RADIUS_SEARCH_LOG_FORMAT);
}

// Like GetPlacemarksInBBox, but without the connect timeout and without the calibration filter.
// Takes search by value, because it changes its copy.
RoutineOf<PlacemarksSearchResultPtr> CompaniesApiClient::GetPlacemarksInBBoxDelayed(
    const std::string& companySlug, const std::string& teamSlug, PlacemarkSearchInBboxRequest search) const {
  // Must happen before ToJson below, or the value would still be in the body.
  search.DisplayAtCalibration.reset();
  return SearchAndParseOnPoolThread(
      _client.Send(BuildSearchRequest(API_PLACEMARKS_BY_BBOX_URL, companySlug, teamSlug, ToJson(search))), _log,
      BBOX_SEARCH_LOG_FORMAT);
}

// Unlike the other searches, this one fails if no connection is ready in time, and it sends
// DisplayAtCalibration as the caller has set it. It parses on a pool thread too, although
// "Delayed" isn't in its name.
RoutineOf<PlacemarksSearchResultPtr> CompaniesApiClient::GetPlacemarksInBBox(
    const std::string& companySlug, const std::string& teamSlug, const PlacemarkSearchInBboxRequest& search) const {
  RestRequest request = BuildSearchRequest(API_PLACEMARKS_BY_BBOX_URL, companySlug, teamSlug, ToJson(search));
  request.Headers = {{"Accept", "application/json"}};
  return SearchAndParseOnPoolThread(SendWithConnectTimeout(_client, std::move(request)), _log, BBOX_SEARCH_LOG_FORMAT);
}

// No argument is marked as required here, so the caller has to make sure that the four values are
// filled.
RoutineOf<PlacemarkFullPtr> CompaniesApiClient::GetPlacemark(const std::string& companySlug,
                                                             const std::string& teamSlug,
                                                             const std::string& dataSourceSlug,
                                                             const std::string& placemarkId) const {
  return _client.Read<PlacemarkFullPtr>({.UrlTemplate = API_PLACEMARK_BY_ID_URL,
                                         .Parameters = {{"companySlug", companySlug},
                                                        {"teamSlug", teamSlug},
                                                        {"dataSourceSlug", dataSourceSlug},
                                                        {"placemarkId", placemarkId}}});
}

// Copies the note into the model that the API expects and sends it as a report. teamSlug is a
// parameter but not a required argument, unlike companySlug. The routine has no result: the caller
// only learns whether it has failed.
Routine CompaniesApiClient::CreateNote(const std::string& companySlug, const std::string& teamSlug,
                                       const Note& note) const {
  NoteCreateViewModel body(note.LinkedObject);
  // The model holds the coordinates as text, while the azimuth is passed on unchanged.
  body.Latitude = NumberText(note.Latitude);
  body.Longitude = NumberText(note.Longitude);
  body.Azimuth = note.Azimuth;
  body.DeviceId = note.DeviceId;
  body.Screenshot = note.ScreenshotUrl;
  body.AudioMessage = note.VoiceRecordingUrl;
  body.TextMessage = note.TextMessage;
  body.VideoRecord = note.VideoRecord;
  // Not marked as idempotent, unlike the searches, because sending it again could create a second
  // report.
  return _client.Send({.Method = "POST",
                       .UrlTemplate = API_REPORT_CREATE_URL,
                       .RequiredArguments = {{"companySlug", companySlug}},
                       .Parameters = {{"companySlug", companySlug}, {"teamSlug", teamSlug}},
                       .Body = ToJson(body)});
}

// Sent without authorization, so it doesn't depend on a signed-in user. An empty name is reported
// with the message given here.
RoutineOf<double> CompaniesApiClient::GetGnssDeviceAccuracy(const std::string& receiverModel) const {
  return _client.Read<double>({.UrlTemplate = API_GET_GNSS_ACCURACY_URL,
                               .RequiredArguments = {{"name", receiverModel, "name shouldn't be empty."}},
                               .Parameters = {{"name", receiverModel}},
                               .IsAuthorized = false});
}

// Only the company is part of the URL; everything else about the new placemark has to be in the
// model. Like CreateNote, this isn't marked as idempotent.
Routine CompaniesApiClient::CreatePlacemark(const std::string& companySlug,
                                            const CreatePlacemarkViewModel& model) const {
  return _client.Send({.Method = "POST",
                       .UrlTemplate = API_CREATE_PLACEMARK_URL,
                       .RequiredArguments = {{"companySlug", companySlug}},
                       .Parameters = {{"companySlug", companySlug}},
                       .Body = ToJson(model)});
}

// Takes the model first and the company second, the reverse of CreatePlacemark.
Routine CompaniesApiClient::CreateInspectionResult(const InspectionResultViewModel& viewModel,
                                                   const std::string& companySlug) const {
  return _client.Send({.Method = "POST",
                       .UrlTemplate = API_CREATE_INSPECTION_RESULT_URL,
                       .RequiredArguments = {{"companySlug", companySlug}},
                       .Parameters = {{"companySlug", companySlug}},
                       .Body = ToJson(viewModel)});
}

// Lists the attachments of one placemark. The URL also names the layer, which GetPlacemark doesn't
// need, and takes its Guid as text.
RoutineOf<std::vector<AttachmentsAssociatedWithPlacemarkViewModel>>
CompaniesApiClient::GetAttachmentsAssociatedWithPlacemark(const std::string& companySlug, const std::string& teamSlug,
                                                          const std::string& dataSourceSlug,
                                                          const Guid& featureLayerConfigurationId,
                                                          const std::string& placemarkId) const {
  return _client.Read<std::vector<AttachmentsAssociatedWithPlacemarkViewModel>>(
      {.UrlTemplate = API_ATTACHMENTS_WITH_PLACEMARK,
       .Parameters = {{"companySlug", companySlug},
                      {"teamSlug", teamSlug},
                      {"dataSourceSlug", dataSourceSlug},
                      {"featureLayerConfigurationId", featureLayerConfigurationId.Text()},
                      {"placemarkId", placemarkId}}});
}

// The URL is that of the attachment list with the attachment's id appended, so the other five
// values must be those of the placemark to which the attachment belongs.
RoutineOf<AttachmentFileStream> CompaniesApiClient::GetAttachmentsFile(
    const std::string& companySlug, const std::string& teamSlug, const std::string& dataSourceSlug,
    const Guid& featureLayerConfigurationId, const std::string& placemarkId, const std::string& attachmentId) const {
  return _client.Read<AttachmentFileStream>(
      {.UrlTemplate = API_ATTACHMENTS_FILE,
       .Parameters = {{"companySlug", companySlug},
                      {"teamSlug", teamSlug},
                      {"dataSourceSlug", dataSourceSlug},
                      {"featureLayerConfigurationId", featureLayerConfigurationId.Text()},
                      {"placemarkId", placemarkId},
                      {"attachmentId", attachmentId}}});
}

// Sends the text in the URL rather than in a body. The result doesn't pass through
// ParseSearchResult, so nothing is filtered out here, and it is read by the client instead of one
// of the two search routines.
RoutineOf<PlacemarksTextSearchResult> CompaniesApiClient::SearchPlacemarkByText(const std::string& searchText,
                                                                                const std::string& companySlug,
                                                                                const std::string& teamSlug) const {
  return _client.Read<PlacemarksTextSearchResult>(
      {.UrlTemplate = API_SEARCH_PLACEMARK_BY_TEXT,
       .Parameters = {{"companySlug", companySlug}, {"teamSlug", teamSlug}, {"searchText", searchText}}});
}

}  // namespace plom
