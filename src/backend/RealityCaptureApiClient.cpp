#include "RealityCaptureApiClient.h"

#include "Constants.h"
#include "HttpTaskFactory.h"

namespace plom {
namespace {

constexpr const char* API_LOAD_VIDEO_WTH_DATA_URL =
    "/api/companies/{companySlug}/reality-captures/video?api-version={api-version}&teamSlug={teamSlug}";
constexpr const char* API_LOAD_MODEL_URL =
    "/api/companies/{companySlug}/reality-captures/lidar?api-version={api-version}&teamSlug={teamSlug}";

RestRequest BuildRegistrationRequest(const char* urlTemplate, const std::string& companySlug,
                                     const std::string& teamSlug, std::string body) {
  return {.Method = "POST",
          .UrlTemplate = urlTemplate,
          .RequiredArguments = {{"companySlug", companySlug}, {"teamSlug", teamSlug}},
          .Parameters = {{"companySlug", companySlug}, {"teamSlug", teamSlug}},
          .Body = std::move(body)};
}

// Sends the registration. If a required argument is missing, the returned operation fails, but this call does not
// throw.
Async<HttpResponsePtr> SendRegistration(RestClient client, RestRequest registration, std::stop_token stop) {
  registration.ContentType = JSON_UTF8_CONTENT_TYPE;
  HttpRequest request = client.Build(std::move(registration));
  co_return co_await HttpTaskFactory::CreateAuthorizedHttpTask(std::move(request), client.SessionProperties(),
                                                               std::move(stop));
}

}  // namespace

RealityCaptureApiClient::RealityCaptureApiClient(std::string apiDomain, SessionPtr executionContext)
    : _client(std::move(apiDomain), std::move(executionContext),
              {{"api-version", std::string(Constants::API_VERSION)}}) {}

Async<HttpResponsePtr> RealityCaptureApiClient::CreateRealityCaptureVideoAsync(std::string companySlug,
                                                                               std::string teamSlug,
                                                                               RealityCaptureVideoCreateViewModel video,
                                                                               std::stop_token stop) const {
  return SendRegistration(_client,
                          BuildRegistrationRequest(API_LOAD_VIDEO_WTH_DATA_URL, companySlug, teamSlug, ToJson(video)),
                          std::move(stop));
}

Async<HttpResponsePtr> RealityCaptureApiClient::CreateRealityCaptureModelAsync(std::string companySlug,
                                                                               std::string teamSlug,
                                                                               RealityCaptureModelCreateViewModel model,
                                                                               std::stop_token stop) const {
  return SendRegistration(_client, BuildRegistrationRequest(API_LOAD_MODEL_URL, companySlug, teamSlug, ToJson(model)),
                          std::move(stop));
}

Routine RealityCaptureApiClient::CreateRealityCapture(const std::string& companySlug, const std::string& teamSlug,
                                                      const RealityCaptureVideoCreateViewModel& video) const {
  return _client.Send(BuildRegistrationRequest(API_LOAD_VIDEO_WTH_DATA_URL, companySlug, teamSlug, ToJson(video)));
}

}  // namespace plom
