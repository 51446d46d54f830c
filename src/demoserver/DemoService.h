// One service of the demo organisation: its routes, and what it keeps. Each stands in its own file; a new one adds its
// Make… below and its line in DemoServer.cpp.
//
//   class NotesService : public DemoService {
//    public:
//     explicit NotesService(DemoOrganisation& organisation) : DemoService(organisation) {
//       Add("GET", "/api/companies/{}/teams/{}/notes", Access::Identity, &NotesService::ListNotes);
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

constexpr const char* JSON = "application/json";
constexpr const char* PNG = "image/png";

struct Answer {
  int Status = 200;
  std::string Body;
  std::string Type = JSON;
};

// Ends a request with a status and a sentence that says why.
struct Refusal {
  int Status;
  std::string Reason;
};

enum class Access { Everyone, Session, Identity };

struct Call {
  const httplib::Request& Http;
  std::vector<std::string> Parts;  // what stood in the place of each {} of the route
  const DemoSite::Identity* Identity = nullptr;

  const std::string& Body() const;
  std::string Header(const char* name) const;  // empty for none
  std::string Query(const char* name) const;
  std::vector<std::string> Queries(const char* name) const;  // when it may stand there several times
  double Number(const char* name) const;                     // of the query, which must have it
};

template <class T>
Answer Of(const T& value) {
  return {200, ToJson(value)};
}

template <class T>
T Read(const std::string& body) {
  try {
    return FromJson<T>(body);
  } catch (const std::exception& error) {
    throw Refusal{400, error.what()};
  }
}

// A list with commas, as the query of an address has it.
std::vector<double> Numbers(const std::string& list);

// With its symbol in place of the symbol's name, as records are sent alone.
PlacemarkFullDataViewModel WithSymbol(const PlacemarkFullDataViewModel& placemark);

struct Route {
  const char* Method;
  std::vector<std::string> Path;  // {} stands for any one segment
  Access Needs;
  std::function<Answer(const Call&)> Handle;
  bool IsConcurrent;
};

// What the services share. They are called one at a time, but for routes that are drawn.
struct DemoOrganisation {
  explicit DemoOrganisation(const std::filesystem::path& description) : Site(description), Pictures(Site) {}

  DemoSite Site;
  SitePictures Pictures;
  std::string Url;
  std::vector<Route> Routes;
  std::map<std::string, const DemoSite::Identity*> Tokens;  // the access tokens that hold
  std::set<std::string> ClosedSources;                      // by slug
  int EndedLinks = 0;                                       // how often all guests have been refused
};

class DemoService {
 public:
  explicit DemoService(DemoOrganisation& organisation)
      : Site(organisation.Site),
        Pictures(organisation.Pictures),
        Tokens(organisation.Tokens),
        ClosedSources(organisation.ClosedSources),
        EndedLinks(organisation.EndedLinks),
        _organisation(organisation) {}
  virtual ~DemoService() = default;
  DemoService(const DemoService&) = delete;
  DemoService& operator=(const DemoService&) = delete;

 protected:
  static constexpr bool CONCURRENT = true;  // takes long and uses nothing that changes: others are answered meanwhile

  template <class Service>
  void Add(const char* method, const char* path, Access needs, Answer (Service::*handler)(const Call&),
           bool isConcurrent = false) {
    _organisation.Routes.push_back(
        {method, Split(path, '/'), needs,
         [this, handler](const Call& call) { return (static_cast<Service*>(this)->*handler)(call); }, isConcurrent});
  }

  Answer Accept(const Call&) { return {200, "true"}; }

  const std::string& Url() const { return _organisation.Url; }
  // Of a path that starts with the company's and the team's slug.
  const CompanyViewModel& TeamOf(const Call& call) const;
  static bool HasLayer(const CompanyViewModel& team, const Guid& layer);
  const FullPlacemarkPtr& PlacemarkOf(const std::string& source, const std::string& id) const;

  DemoSite& Site;
  SitePictures& Pictures;
  std::map<std::string, const DemoSite::Identity*>& Tokens;
  std::set<std::string>& ClosedSources;
  const int& EndedLinks;

 private:
  DemoOrganisation& _organisation;
};

// Whether the identity may work for that team.
bool Opens(const DemoSite::Identity& identity, const std::string& company, const std::string& team);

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
