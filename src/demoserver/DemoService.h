// The base of the demo organisation's services. Each service defines its routes and has its own file. To add a service,
// declare its Make… function below and call it in DemoServer.cpp.
//
//   class NotesService : public DemoService {
//    public:
//     explicit NotesService(DemoOrganisation& organisation) : DemoService(organisation) {
//       AddRoute("GET", "/api/companies/{}/teams/{}/notes", Access::Identity, &NotesService::ListNotes);
//     }
#pragma once

#include <functional>
#include <set>

#include "DemoSite.h"
#include "SitePictures.h"
#include "Text.h"

namespace httplib {
struct Request;
}

namespace plom {

constexpr const char* JSON_MIME_TYPE = "application/json";
constexpr const char* PNG_MIME_TYPE = "image/png";

struct ServiceResponse {
  int Status = 200;
  std::string Body;
  std::string Type = JSON_MIME_TYPE;
};

// Thrown by a service to respond with this error status. The reason is a complete sentence.
struct HttpError {
  int Status;
  std::string Reason;
};

// What a request needs: nothing (Everyone), a session id (Session), or also a valid access token (Identity).
enum class Access { Everyone, Session, Identity };

// A request that matches a route, with the values from its path and the identity that has sent it.
struct ApiCall {
  const httplib::Request& OriginalRequest;
  std::vector<std::string> PathArguments;  // the parts of the path that match each {} of the route
  const DemoSite::Identity* Identity = nullptr;

  const std::string& Body() const;
  std::string Header(const char* name) const;                        // empty if the header is missing
  std::string QueryParameter(const char* name) const;                // empty if the parameter is missing
  std::vector<std::string> QueryParameters(const char* name) const;  // all values of a parameter
  double QueryNumber(const char* name) const;                        // throws HttpError if the query has no such number
};

template <class T>
ServiceResponse JsonResponse(const T& value) {
  return {200, ToJson(value)};
}

template <class T>
T ParseBody(const std::string& body) {
  try {
    return FromJson<T>(body);
  } catch (const std::exception& error) {
    throw HttpError{400, error.what()};
  }
}

// Parses a comma-separated list of a query parameter.
std::vector<double> ParseNumbers(const std::string& list);

// Returns the placemark with its symbol as an image, not as a name. Responses with a single record or with templates
// need this form.
PlacemarkFullDataViewModel WithSymbolImage(const PlacemarkFullDataViewModel& placemark);

struct Route {
  const char* Method;
  std::vector<std::string> Path;  // {} stands for any one segment
  Access RequiredAccess;
  std::function<ServiceResponse(const ApiCall&)> Handle;
  bool IsConcurrent;
};

// The data that all services share. Requests are handled one after the other, except those to concurrent routes.
struct DemoOrganisation {
  explicit DemoOrganisation(const std::filesystem::path& description) : Site(description), Pictures(Site) {}

  DemoSite Site;
  SitePictures Pictures;
  std::string ServerUrl;
  std::vector<Route> Routes;
  std::map<std::string, const DemoSite::Identity*> AccessTokens;  // identities by their valid access tokens
  std::set<std::string> DisabledDataSources;                      // data sources that are unavailable, by slug
  int SharedLinkExpiryCount = 0;                                  // how many times all shared links have ended
};

class DemoService {
 public:
  explicit DemoService(DemoOrganisation& organisation)
      : Site(organisation.Site),
        Pictures(organisation.Pictures),
        AccessTokens(organisation.AccessTokens),
        DisabledDataSources(organisation.DisabledDataSources),
        SharedLinkExpiryCount(organisation.SharedLinkExpiryCount),
        _organisation(organisation) {}
  virtual ~DemoService() = default;
  DemoService(const DemoService&) = delete;
  DemoService& operator=(const DemoService&) = delete;

 protected:
  // Marks slow routes that use only constant data. While they run, the server also handles other requests.
  static constexpr bool CONCURRENT_ROUTE = true;

  template <class Service>
  void AddRoute(const char* method, const char* path, Access requiredAccess,
                ServiceResponse (Service::*handler)(const ApiCall&), bool isConcurrent = false) {
    _organisation.Routes.push_back(
        {method, Split(path, '/'), requiredAccess,
         [this, handler](const ApiCall& apiCall) { return (static_cast<Service*>(this)->*handler)(apiCall); },
         isConcurrent});
  }

  // Returns a success for any request, without reading it.
  ServiceResponse AcceptAnything(const ApiCall&) { return {200, "true"}; }

  const std::string& ServerUrl() const { return _organisation.ServerUrl; }
  // Returns the team of a request whose path starts with the company's and the team's slug.
  const CompanyViewModel& FindRequestedTeam(const ApiCall& apiCall) const;
  static bool HasLayer(const CompanyViewModel& team, const Guid& layer);
  const PlacemarkFullPtr& FindPlacemarkById(const std::string& sourceSlug, const std::string& id) const;

  DemoSite& Site;
  SitePictures& Pictures;
  std::map<std::string, const DemoSite::Identity*>& AccessTokens;
  std::set<std::string>& DisabledDataSources;
  const int& SharedLinkExpiryCount;

 private:
  DemoOrganisation& _organisation;
};

// True if the identity may work for this team.
bool HasAccess(const DemoSite::Identity& identity, const std::string& company, const std::string& team);

std::unique_ptr<DemoService> MakeIdentityService(DemoOrganisation& organisation);
std::unique_ptr<DemoService> MakePlacemarksService(DemoOrganisation& organisation);
std::unique_ptr<DemoService> MakeDataCollectionService(DemoOrganisation& organisation);
std::unique_ptr<DemoService> MakeTagsService(DemoOrganisation& organisation);
std::unique_ptr<DemoService> MakeMediaService(DemoOrganisation& organisation);
std::unique_ptr<DemoService> MakeRealityCapturesService(DemoOrganisation& organisation);
std::unique_ptr<DemoService> MakeGeodataService(DemoOrganisation& organisation);
std::unique_ptr<DemoService> MakeModelsService(DemoOrganisation& organisation);
std::unique_ptr<DemoService> MakePlacesService(DemoOrganisation& organisation);
std::unique_ptr<DemoService> MakeTelemetryService(DemoOrganisation& organisation);

}  // namespace plom
