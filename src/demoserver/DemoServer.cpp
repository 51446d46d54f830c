#include "DemoServer.h"

#include <httplib.h>
#include <sys/socket.h>

#include <fstream>
#include <mutex>
#include <thread>

#include "DemoSite.h"
#include "Graphics.h"
#include "Identity.h"
#include "PlacemarkSearch.h"
#include "Places.h"
#include "SitePictures.h"
#include "Text.h"

namespace plom {

PLOM_DESCRIBE(DemoServer::Request, Method, Target, Headers, Body, Status)

namespace {

constexpr int THREADS = 256;
constexpr int WAITING_CONNECTIONS = 256;  // the library's own five make a crowd wait seconds for its next try
constexpr double TOKEN_SECONDS = 3600;
constexpr int STREET_VIEW_PIXELS = 640;
constexpr const char* JSON = "application/json";
constexpr const char* PNG = "image/png";
constexpr const char* SESSION_HEADER = "DranokSessionId";

// The roles of identities, and how their refresh tokens begin. Those hold for good, also after a restart.
struct Role {
  const char* Name;
  std::string_view RefreshPrefix;
};
constexpr Role DEVICE{"Device", "refresh-"};
constexpr Role SUPER_DEVICE{"SuperDevice", "super-refresh-"};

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

  std::string Query(const char* name) const { return Http.get_param_value(name); }
  double Number(const char* name) const {
    const auto number = ParseDouble(Query(name));
    if (!number) throw Refusal{400, std::string("The query needs the number ") + name + "."};
    return *number;
  }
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

// Whether the segments of a path fit a route, whose {} stand for any one segment.
bool Fits(const std::vector<std::string>& route, const std::vector<std::string>& path,
          std::vector<std::string>& parts) {
  if (route.size() != path.size()) return false;
  parts.clear();
  for (std::size_t i = 0; i < route.size(); ++i) {
    if (route[i] == "{}")
      parts.push_back(path[i]);
    else if (route[i] != path[i])
      return false;
  }
  return true;
}

std::vector<PointGeometry> PointsOf(const GeometryPtr& geometry) {
  if (const auto* point = dynamic_cast<const PointGeometry*>(geometry.get())) return {*point};
  if (const auto* line = dynamic_cast<const LineGeometry*>(geometry.get())) return line->Points;
  if (const auto* polygon = dynamic_cast<const PolygonGeometry*>(geometry.get())) return polygon->Points;
  return {};
}

GeometryPtr GeometryOf(const GeometryDtoPtr& geometry) {
  if (const auto* point = dynamic_cast<const PointDto*>(geometry.get()))
    return std::make_shared<PointGeometry>(point->GeoCoordinate.Lat, point->GeoCoordinate.Long,
                                           point->GeoCoordinate.AltOrNull);
  if (const auto* line = dynamic_cast<const LineDto*>(geometry.get())) return LineDto::ToLineGeometry(line->Points);
  if (const auto* polygon = dynamic_cast<const PolygonDto*>(geometry.get()))
    return PolygonDto::ToPolygonGeometry(polygon->Points);
  throw Refusal{400, "A placemark needs a geometry."};
}

bool IsShownAtCalibration(const ObjectTypeDataPtr& data) {
  const auto* point = dynamic_cast<const PointDataViewModel*>(data.get());
  const auto* line = dynamic_cast<const LineDataViewModel*>(data.get());
  return (point && point->DisplayAtCalibration) || (line && line->DisplayAtCalibration);
}

void Move(PlacemarkFullDataViewModel& placemark, const GeometryPtr& geometry) {
  const std::vector<PointGeometry> points = PointsOf(geometry);
  if (points.empty()) throw Refusal{400, "The geometry has no points."};
  placemark.Geometry = geometry;
  placemark.GeometryType = geometry->GeometryType;
  placemark.Latitude = points.front().Latitude;
  placemark.Longitude = points.front().Longitude;
  placemark.Altitude = points.front().Altitude.value_or(0);
}

double DistanceToStretch(SitePoint from, SitePoint a, SitePoint b) {
  const double east = b.East - a.East, north = b.North - a.North, square = east * east + north * north;
  const double along =
      square > 0 ? std::clamp(((from.East - a.East) * east + (from.North - a.North) * north) / square, 0.0, 1.0) : 0;
  return std::hypot(from.East - a.East - along * east, from.North - a.North - along * north);
}

std::string HeightsAnswer(const char* member, const std::vector<double>& heights) {
  return Format(R"({{"resourceSets":[{{"resources":[{{"{0}":{1}}}]}}]}})", member, ToJson(heights));
}

struct UploadedFile {
  std::string Type;
  std::string Bytes;
};

struct SignInBody {
  std::string Token;
  std::string SharedLinkData;
};
PLOM_DESCRIBE(SignInBody, Token, SharedLinkData)

}  // namespace

struct DemoServer::State {
  using Handler = Answer (State::*)(const Call&);
  struct Route {
    const char* Method;
    std::vector<std::string> Path;
    Access Needs;
    Handler Handle;
    bool IsDrawn;
  };
  static constexpr bool DRAWN = true;  // takes long and uses nothing that changes: others are answered meanwhile

  explicit State(const Options& options)
      : Site(options.Site.empty() ? ResourceFolder().parent_path() / "scenarios/demo.site" : options.Site),
        Pictures(Site) {
    if (!options.Record.empty()) {
      Record.open(options.Record, std::ios::trunc);
      if (!Record) throw std::runtime_error("The record " + options.Record.string() + " cannot be written.");
    }
    AddRoutes();
    Http.new_task_queue = [] { return new httplib::ThreadPool(THREADS); };
    Http.set_keep_alive_timeout(1);
    Http.set_tcp_nodelay(true);  // or every second answer on a connection takes 40 ms
    const auto handle = [this](const httplib::Request& request, httplib::Response& response) {
      Serve(request, response);
    };
    Http.Get(".*", handle);
    Http.Post(".*", handle);
    Http.Put(".*", handle);
    Http.Delete(".*", handle);
    int listener = -1;
    Http.set_socket_options([&](int socket) {
      const int yes = 1;
      setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof(yes));
      listener = socket;
    });
    Port = options.Port;
    if (Port == 0)
      Port = Http.bind_to_any_port("127.0.0.1");
    else if (!Http.bind_to_port("127.0.0.1", Port))
      Port = -1;
    if (Port < 0)
      throw std::runtime_error(
          Format("Port {0} is taken: end the program that uses it, or choose another with --port.", options.Port));
    listen(listener, WAITING_CONNECTIONS);
    Thread = std::thread([this] { Http.listen_after_bind(); });
    while (!Http.is_running()) std::this_thread::yield();
  }

  ~State() {
    Http.stop();
    Thread.join();
  }

  void Add(const char* method, const char* path, Access needs, Handler handler, bool isDrawn = false) {
    Routes.push_back({method, Split(path, '/'), needs, handler, isDrawn});
  }

  void AddRoutes() {
    using enum Access;
    Add("POST", "/api/identity/signindevice", Session, &State::SignIn);
    Add("POST", "/api/identity/signinsuperdevice", Session, &State::SignInSuperDevice);
    Add("POST", "/api/identity/signinsuperdevicebydeviceid", Session, &State::SignInByDevice);
    Add("POST", "/api/identity/signinsharedlink", Session, &State::SignInBySharedLink);
    Add("POST", "/api/identity/refreshaccesstoken", Session, &State::RefreshToken);
    Add("POST", "/api/gnssbridgeaccess/create", Identity, &State::CreateRelayToken);

    Add("GET", "/api/companies", Identity, &State::ListCompanies);
    Add("GET", "/api/companies/{}", Identity, &State::GetCompany);
    Add("POST", "/api/companies/{}/teams/{}/placemarks/inradius", Identity, &State::SearchInRadius);
    Add("POST", "/api/companies/{}/teams/{}/placemarks/inbbox", Identity, &State::SearchInBox);
    Add("GET", "/api/companies/{}/teams/{}/datasources/{}/placemarks/{}", Identity, &State::GetPlacemark);
    Add("POST", "/api/reports", Identity, &State::Accept);
    Add("GET", "/api/gnssdevices/getaccuracy", Session, &State::GetReceiverAccuracy);
    Add("GET", "/api/companies/{}/teams/{}/tags/inradius", Identity, &State::ListTags);
    Add("POST", "/api/companies/{}/teams/{}/tags", Identity, &State::CreateTag);
    Add("PUT", "/api/companies/{}/teams/{}/tags/{}", Identity, &State::ChangeTag);
    Add("DELETE", "/api/companies/{}/teams/{}/tags/{}", Identity, &State::DeleteTag);
    Add("POST", "/api/media/{}", Identity, &State::Upload);
    Add("POST", "/api/companies/{}/reality-captures/{}", Identity, &State::Accept);
    Add("POST", "/api/telemetry", Session, &State::Accept);

    Add("GET", "/companies/{}/teams/{}/placemarktemplates", Identity, &State::ListTemplates);
    Add("GET", "/companies/{}/teams/{}/sources/{}/layer/{}/attributesinfo", Identity, &State::ListAttributes);
    Add("POST", "/companies/{}/teams/{}/sources/{}/layer/{}/placemarks", Identity, &State::CreatePlacemark);
    Add("POST", "/companies/{}/teams/{}/sources/{}/layer/{}/placemarks/{}/attributes", Identity,
        &State::ChangeAttributes);
    Add("POST", "/companies/{}/teams/{}/sources/{}/layer/{}/placemarks/{}/position", Identity, &State::ChangePosition);
    Add("POST", "/companies/{}/teams/{}/sources/{}/layer/{}/placemarks/{}/deletions", Identity,
        &State::DeletePlacemark);

    Add("GET", "/api/geodata/{}/tiledata/{}/{}", Identity, &State::GetTileAddress);
    Add("GET", "/api/geodata/elevation/undulation", Identity, &State::GetUndulation);
    Add("GET", "/api/geodata/{}/elevation/{}", Identity, &State::GetHeight);
    Add("GET", "/api/bim/{}/teams/{}/sources", Identity, &State::ListModelSources);
    Add("GET", "/api/bim/{}/teams/{}/sources/{}/nodes", Identity, &State::ListModelNodes);
    Add("GET", "/api/bim/{}/teams/{}/nodes/{}/resource/{}", Identity, &State::GetModelResource);
    Add("GET", "/api/bim/{}/teams/{}/nodes/{}/elements/{}", Identity, &State::GetModelElement);

    Add("GET", "/terrain/{}", Session, &State::GetTerrain, DRAWN);
    Add("GET", "/tiles/{}/{}", Everyone, &State::GetMapTile, DRAWN);
    Add("GET", "/logos/{}/{}", Session, &State::GetLogo, DRAWN);
    Add("GET", "/pictures/{}", Everyone, &State::GetPicture);
    Add("GET", "/files/{}/{}", Everyone, &State::GetFile);

    Add("GET", "/REST/v1/Elevation/List", Session, &State::ListHeights);
    Add("GET", "/REST/v1/Elevation/SeaLevel", Session, &State::ListUndulations);
    Add("GET", "/REST/v1/Elevation/Bounds", Session, &State::ListHeightsInBounds);
    Add("GET", "/maps/api/place/findplacefromtext/json", Session, &State::FindPlace);
    Add("GET", "/maps/api/streetview", Session, &State::GetStreetView, DRAWN);
    Add("GET", "/maps/api/streetview/metadata", Session, &State::DescribeStreetView);
    Add("POST", "/geolocation/v1/geolocate", Session, &State::Locate);
    Add("GET", "/mapslt", Session, &State::GetCoverageTile, DRAWN);
    Add("POST", "/noformat/logs/{}", Everyone, &State::Accept);

    Add("POST", "/demo/fail", Everyone, &State::SwitchFault);
    Add("POST", "/demo/mend", Everyone, &State::SwitchMend);
    Add("POST", "/demo/expire-tokens", Everyone, &State::SwitchExpire);
    Add("GET", "/demo/requests", Everyone, &State::ListRequests);
  }

  // ---- one request ----

  void Serve(const httplib::Request& http, httplib::Response& response) {
    const Fault fault = TakeFault(http.target);
    if (fault.DelaySeconds > 0) std::this_thread::sleep_for(std::chrono::duration<double>(fault.DelaySeconds));
    Answer answer = fault.Status != 0 ? Answer{fault.Status, R"("Refused for a test.")"} : Handle(http);
    if (fault.IsGarbled)
      for (std::size_t i = answer.Body.size() / 3; i < answer.Body.size(); i += 7) answer.Body[i] = '\x01';
    Remember(http, fault.IsCut ? 0 : answer.Status);
    if (fault.IsCut) {
      const auto half = std::make_shared<std::string>(answer.Body.substr(0, answer.Body.size() / 2));
      response.set_content_provider(answer.Body.size() + 1000, answer.Type.c_str(),
                                    [half](std::size_t, std::size_t, httplib::DataSink& sink) {
                                      sink.write(half->data(), half->size());
                                      return false;
                                    });
      return;
    }
    response.status = answer.Status;
    response.set_content(answer.Body, answer.Type);
  }

  Answer Handle(const httplib::Request& http) {
    try {
      Call call{http, {}};
      const std::vector<std::string> path = Split(http.path, '/');
      for (const Route& route : Routes) {
        if (http.method != route.Method || !Fits(route.Path, path, call.Parts)) continue;
        std::unique_lock lock(Mutex);
        CheckAccess(route, call);
        if (route.IsDrawn) lock.unlock();
        return (this->*route.Handle)(call);
      }
      throw Refusal{404, "There is nothing at " + http.path + "."};
    } catch (const Refusal& refusal) {
      return {refusal.Status, ToJson(refusal.Reason)};
    } catch (const std::exception& error) {
      return {500, ToJson(std::string(error.what()))};
    }
  }

  void CheckAccess(const Route& route, Call& call) {
    if (route.Needs == Access::Everyone) return;
    if (!call.Http.has_header(SESSION_HEADER))
      throw Refusal{400, std::string("The header ") + SESSION_HEADER + " is missing."};
    if (route.Needs == Access::Session) return;
    const std::string header = call.Http.get_header_value("Authorization");
    const auto found = header.starts_with("bearer ") ? Tokens.find(header.substr(7)) : Tokens.end();
    if (found == Tokens.end()) throw Refusal{401, "The access token is not valid."};
    call.Identity = found->second;
    // Paths of a team start with the company's and the team's slug.
    const bool isOfTeam =
        route.Path.size() > 4 && std::find(route.Path.begin(), route.Path.end(), "teams") != route.Path.end();
    if (isOfTeam && !Opens(*call.Identity, call.Parts[0], call.Parts[1]))
      throw Refusal{403, Format("This identity may not open {0}/{1}.", call.Parts[0], call.Parts[1])};
  }

  static bool Opens(const DemoSite::Identity& identity, const std::string& company, const std::string& team) {
    return std::find(identity.Teams.begin(), identity.Teams.end(), std::pair(company, team)) != identity.Teams.end();
  }

  Fault TakeFault(const std::string& target) {
    const std::lock_guard lock(Mutex);
    for (auto fault = Faults.begin(); fault != Faults.end(); ++fault) {
      if (target.starts_with("/demo/") || target.find(fault->Path) == std::string::npos) continue;
      const Fault taken = *fault;
      if (fault->Times > 0 && --fault->Times == 0) Faults.erase(fault);
      return taken;
    }
    return {};
  }

  void Remember(const httplib::Request& http, int status) {
    if (http.path.starts_with("/demo/")) return;
    Request request{http.method, http.target, {}, http.body, status};
    for (const auto& [name, value] : http.headers)
      if (name != "REMOTE_ADDR" && name != "REMOTE_PORT" && name != "LOCAL_ADDR" && name != "LOCAL_PORT")
        request.Headers.emplace_back(name, value);
    for (const auto& [name, file] : http.files)
      request.Body += Format("{0}: {1}, {2}, {3} bytes\n", name, file.filename, file.content_type, file.content.size());
    const std::lock_guard lock(Mutex);
    if (Record.is_open()) Record << ToJson(request) << std::endl;
    Seen.push_back(std::move(request));
  }

  // ---- identity ----

  Answer Sign(const DemoSite::Identity& identity, const Role& role, bool isByLink = false) {
    IdentityViewModel answer;
    answer.AccessToken = Guid::New().Text();
    answer.RefreshToken = std::string(role.RefreshPrefix) + identity.Token;
    answer.TokenType = "bearer";
    answer.ExpiresIn = TOKEN_SECONDS;
    answer.Issued = std::chrono::time_point_cast<std::chrono::microseconds>(std::chrono::system_clock::now());
    answer.Expires = AddSeconds(answer.Issued, TOKEN_SECONDS);
    answer.IdentityId = GuidOf(identity.Token).Text();
    answer.Roles = {role.Name};
    for (const auto& [company, team] : identity.Teams) {
      if (answer.CompaniesSlugs.empty() || answer.CompaniesSlugs.back() != company) {
        answer.CompaniesSlugs.push_back(company);
        answer.TeamSlugsPerCompany.emplace_back(company, std::vector<std::string>());
      }
      answer.TeamSlugsPerCompany.back().second.push_back(team);
    }
    if (isByLink) answer.SharedLinkToken = "link-" + identity.Token;
    Tokens.emplace(answer.AccessToken, &identity);
    return Of(answer);
  }

  const DemoSite::Identity& IdentityOf(const std::string& token) const {
    for (const DemoSite::Identity& identity : Site.Identities)
      if (identity.Token == token) return identity;
    throw Refusal{403, "The sign-in token is not valid."};
  }

  Answer SignIn(const Call& call) { return Sign(IdentityOf(Read<SignInBody>(call.Http.body).Token), DEVICE); }
  Answer SignInSuperDevice(const Call& call) {
    return Sign(IdentityOf(Read<SignInBody>(call.Http.body).Token), SUPER_DEVICE);
  }
  Answer SignInByDevice(const Call&) { return Sign(Site.Identities.front(), DEVICE); }
  Answer SignInBySharedLink(const Call& call) {
    return Sign(IdentityOf(Read<SignInBody>(call.Http.body).SharedLinkData), DEVICE, true);
  }
  Answer RefreshToken(const Call& call) {
    const std::string token = Read<ValueViewModel<std::string>>(call.Http.body).Data;
    for (const Role& role : {DEVICE, SUPER_DEVICE})
      if (token.starts_with(role.RefreshPrefix))
        return Sign(IdentityOf(token.substr(role.RefreshPrefix.size())), role,
                    call.Http.has_header("x-shared-link-token"));
    throw Refusal{403, "The refresh token is not valid."};
  }
  Answer CreateRelayToken(const Call&) { return Of(ValueViewModel<std::string>{Guid::New().Text()}); }

  // ---- companies, placemarks, tags ----

  CompanyViewModel Finished(CompanyViewModel team) const {
    team.LogoUrl = Format("{0}/logos/{1}/{2}?style=round", Url(), team.Slug, "default");
    team.TeamLogoUrl = Format("{0}/logos/{1}/{2}?style=round", Url(), team.Slug, team.TeamSlug);
    return team;
  }

  Answer ListCompanies(const Call& call) {
    std::vector<CompanyViewModel> open;
    for (const CompanyViewModel& team : Site.Teams)
      if (Opens(*call.Identity, team.Slug, team.TeamSlug)) open.push_back(Finished(team));
    return Of(open);
  }

  Answer GetCompany(const Call& call) {
    for (const CompanyViewModel& team : Site.Teams)
      if (team.Slug == call.Parts[0] && team.TeamSlug == call.Query("teamSlug")) {
        if (!Opens(*call.Identity, team.Slug, team.TeamSlug))
          throw Refusal{403, "This identity may not open that team."};
        return Of(Finished(team));
      }
    throw Refusal{404, "There is no such company or team."};
  }

  const CompanyViewModel& TeamOf(const Call& call) const {
    return *std::find_if(Site.Teams.begin(), Site.Teams.end(), [&](const CompanyViewModel& team) {
      return team.Slug == call.Parts[0] && team.TeamSlug == call.Parts[1];
    });
  }

  static constexpr int NO_LIMIT = std::numeric_limits<int>::max();

  template <class Search, class Near>
  Answer Collect(const Call& call, const Search& search, Near isNear, int most = NO_LIMIT) {
    const CompanyViewModel& team = TeamOf(call);
    PlacemarksSearchResult result;
    result.ReturnedPlacemarkSize = search.Size;
    for (const FullPlacemarkPtr& placemark : Site.Placemarks) {
      const auto isLayer = [&](const SceneLayerViewModel& layer) { return layer.Id == placemark->SceneLayer; };
      const auto allows = [](const auto& filter, const auto& value) {
        return !filter || std::find(filter->begin(), filter->end(), value) != filter->end();
      };
      if (placemark->CompanySlug != team.Slug || std::none_of(team.Layers.begin(), team.Layers.end(), isLayer) ||
          !allows(search.TypeFilter, placemark->ObjectType) || !allows(search.Layers, placemark->SceneLayer) ||
          !isNear(*placemark))
        continue;
      if (result.Count == most) break;
      if (search.Size == PlacemarkSize::Full) {
        result.PlacemarkFullDataList.push_back(placemark);
      } else if (search.Size == PlacemarkSize::Base) {
        const auto base = std::make_shared<PlacemarkBaseDataViewModel>();
        static_cast<PlacemarkDataViewModel&>(*base) = *placemark;
        result.PlacemarkBaseDataList.push_back(base);
      } else {
        const auto small = std::make_shared<PlacemarkMinimizedDataViewModel>();
        *small = {placemark->Id,          placemark->Geometry,   placemark->MainColor,
                  placemark->SecondColor, placemark->ObjectType, placemark->Subtype};
        result.PlacemarkMinimizedDataList.push_back(small);
      }
      ++result.Count;
    }
    if (search.IncludeSymbols)
      for (const SceneLayerViewModel& layer : team.Layers)
        result.Symbols.emplace_back(SourceOf(layer.Id), ToBase64(SymbolPicture(*ParseColour(layer.LayerColor), 64)));
    return Of(result);
  }

  std::string SourceOf(const Guid& layer) const {
    for (const FullPlacemarkPtr& placemark : Site.Placemarks)
      if (placemark->SceneLayer == layer) return placemark->DataSourceSlug;
    return layer.Text();
  }

  Answer SearchInRadius(const Call& call) {
    const auto search = Read<PlacemarkSearchInRadiusRequest>(call.Http.body);
    const SitePoint centre = Site.PointOf(search.Latitude, search.Longitude);
    return Collect(call, search, [&](const PlacemarkFullDataViewModel& placemark) {
      const std::vector<PointGeometry> points = PointsOf(placemark.Geometry);
      for (std::size_t i = 0; i < points.size(); ++i) {
        const PointGeometry &from = points[i], &to = points[i + 1 < points.size() ? i + 1 : i];
        const double distance = DistanceToStretch(centre, Site.PointOf(from.Latitude, from.Longitude),
                                                  Site.PointOf(to.Latitude, to.Longitude));
        if (distance <= search.RadiusInMeters) return true;
      }
      return false;
    });
  }

  Answer SearchInBox(const Call& call) {
    const auto search = Read<PlacemarkSearchInBboxRequest>(call.Http.body);
    const auto isInside = [&](const PlacemarkFullDataViewModel& placemark) {
      if (search.DisplayAtCalibration && *search.DisplayAtCalibration != IsShownAtCalibration(placemark.ObjectTypeData))
        return false;
      const std::vector<PointGeometry> points = PointsOf(placemark.Geometry);
      const auto [south, north] = std::minmax_element(
          points.begin(), points.end(), [](const auto& a, const auto& b) { return a.Latitude < b.Latitude; });
      const auto [west, east] = std::minmax_element(
          points.begin(), points.end(), [](const auto& a, const auto& b) { return a.Longitude < b.Longitude; });
      return !points.empty() && south->Latitude <= search.MaxLatitude && north->Latitude >= search.MinLatitude &&
             west->Longitude <= search.MaxLongitude && east->Longitude >= search.MinLongitude;
    };
    return Collect(call, search, isInside, search.Count > 0 ? search.Count : NO_LIMIT);
  }

  const FullPlacemarkPtr& PlacemarkOf(const std::string& source, const std::string& id) const {
    for (const FullPlacemarkPtr& placemark : Site.Placemarks)
      if (placemark->DataSourceSlug == source && placemark->Id == id) return placemark;
    throw Refusal{404, "There is no such placemark."};
  }

  Answer GetPlacemark(const Call& call) {
    PlacemarkFullDataViewModel placemark = *PlacemarkOf(call.Parts[2], call.Parts[3]);
    placemark.Image = Url() + "/pictures/" + PercentEncode(placemark.Id);
    return Of(placemark);
  }

  Answer ListTemplates(const Call& call) {
    std::vector<PlacemarkCreationTemplateViewModel> templates;
    for (PlacemarkCreationTemplateViewModel entry : Site.Templates) {
      if (entry.CompanySlug != call.Parts[0]) continue;
      entry.MeshImageUrl = Url() + "/pictures/" + PercentEncode(entry.Template->Id);
      templates.push_back(std::move(entry));
    }
    return Of(templates);
  }

  const PlacemarkCreationTemplateViewModel& TemplateOf(const Call& call) const {
    for (const PlacemarkCreationTemplateViewModel& entry : Site.Templates)
      if (entry.DataSourceSlug == call.Parts[2] && entry.FeatureLayerConfigurationId == Guid::Parse(call.Parts[3]))
        return entry;
    throw Refusal{404, "There is no such feature layer."};
  }

  Answer ListAttributes(const Call& call) { return Of(TemplateOf(call).AttributesInfos); }

  void Change(PlacemarkFullDataViewModel& placemark, const std::vector<KeyValue>& attributes,
              const JsonMap<AttributeInfoViewModel>& known) {
    for (const KeyValue& change : attributes) {
      const AttributeInfoViewModel* attribute = FindIn(known, change.Key);
      if (!attribute) throw Refusal{400, "There is no attribute \"" + change.Key + "\"."};
      const std::string* text = change.Value && attribute->Type == AttributeType::CodedValue
                                    ? FindIn(attribute->Values, *change.Value)
                                    : nullptr;
      for (auto& [key, value] : placemark.DynamicProperties)
        if (key == change.Key) value = change.Value;
      for (KeyValue& shown : placemark.DescriptionData)
        if (shown.Key == change.Key) shown.Value = text ? *text : change.Value;
    }
  }

  Answer CreatePlacemark(const Call& call) {
    const auto request = Read<NewPlacemarkCreateViewModel>(call.Http.body);
    const PlacemarkCreationTemplateViewModel& from = TemplateOf(call);
    const auto placemark = std::make_shared<PlacemarkFullDataViewModel>(*from.Template);
    placemark->Id = Format("{0}-new-{1}", from.DataSourceSlug, ++Created);
    placemark->ExternalId = placemark->Id;
    placemark->Title = Format("{0} (new {1})", from.FeatureLayerName, Created);
    Move(*placemark, GeometryOf(request.Geometry));
    Change(*placemark, request.Attributes, from.AttributesInfos.value());
    Site.Placemarks.push_back(placemark);
    return Of(ValueViewModel<std::string>{placemark->Id});
  }

  // A changed record is a new one: answers that are being written keep the old.
  template <class Edit>
  Answer Replace(const Call& call, Edit edit) {
    const FullPlacemarkPtr& old = PlacemarkOf(call.Parts[2], call.Parts[4]);
    const auto placemark = std::make_shared<PlacemarkFullDataViewModel>(*old);
    edit(*placemark);
    *std::find(Site.Placemarks.begin(), Site.Placemarks.end(), old) = placemark;
    return {204, ""};
  }

  Answer ChangeAttributes(const Call& call) {
    const auto request = Read<EditAttributeViewModel>(call.Http.body);
    return Replace(call, [&](auto& placemark) {
      Change(placemark, request.AttributeChanges, TemplateOf(call).AttributesInfos.value());
    });
  }
  Answer ChangePosition(const Call& call) {
    const auto request = Read<EditPositionViewModel>(call.Http.body);
    return Replace(call, [&](auto& placemark) { Move(placemark, GeometryOf(request.NewGeometry)); });
  }
  Answer DeletePlacemark(const Call& call) {
    const FullPlacemarkPtr placemark = PlacemarkOf(call.Parts[2], call.Parts[4]);
    std::erase(Site.Placemarks, placemark);
    return {204, ""};
  }

  Answer ListTags(const Call& call) {
    const SitePoint centre = Site.PointOf(call.Number("latitude"), call.Number("longitude"));
    std::vector<TagViewModel> tags;
    for (const TagViewModel& tag : Site.Tags) {
      const SitePoint place = Site.PointOf(tag.GeoLocation.Latitude, tag.GeoLocation.Longitude);
      if (std::hypot(place.East - centre.East, place.North - centre.North) <= call.Number("radiusInMeters"))
        tags.push_back(tag);
    }
    return Of(tags);
  }

  void Fill(TagViewModel& tag, const TagCreateViewModel& from) {
    tag.GeoLocation = {from.GeoLocation.Latitude, from.GeoLocation.Longitude, from.GeoLocation.Altitude};
    tag.CreatorDevice = from.CreatorDevice;
    tag.Type = from.Type;
    tag.Comment = from.Comment.value_or("");
    tag.Photo = from.Photo.value_or("");
    tag.Recording = from.Recording.value_or("");
    tag.ObjectId = from.ObjectId.value_or("");
    tag.ObjectType = from.ObjectType ? std::to_string(static_cast<int>(*from.ObjectType)) : "";
    tag.LayerId = from.LayerId;
    tag.LayerName = from.LayerName.value_or("");
    tag.DataSourceSlug = from.DataSourceSlug.value_or("");
    tag.DataSourceId = from.DataSourceId;
    tag.LastUpdatedAtUtc = std::chrono::time_point_cast<std::chrono::microseconds>(std::chrono::system_clock::now());
  }

  Answer CreateTag(const Call& call) {
    TagViewModel tag;
    Fill(tag, Read<TagCreateViewModel>(call.Http.body));
    tag.Id = Guid::New();
    tag.CompanyId = TeamOf(call).Id;
    tag.TeamId = call.Parts[1];
    tag.CreatedAtUtc = tag.LastUpdatedAtUtc;
    Site.Tags.push_back(tag);
    return Of(tag);
  }

  TagViewModel& TagOf(const Call& call) {
    for (TagViewModel& tag : Site.Tags)
      if (tag.Id == Guid::Parse(call.Parts[2])) return tag;
    throw Refusal{404, "There is no such tag."};
  }
  Answer ChangeTag(const Call& call) {
    Fill(TagOf(call), Read<TagCreateViewModel>(call.Http.body));
    return {204, ""};
  }
  Answer DeleteTag(const Call& call) {
    const Guid id = TagOf(call).Id;
    std::erase_if(Site.Tags, [&](const TagViewModel& tag) { return tag.Id == id; });
    return {204, ""};
  }

  // ---- files ----

  Answer Upload(const Call& call) {
    if (call.Http.files.empty()) throw Refusal{400, "The upload holds no file."};
    const httplib::MultipartFormData& file = call.Http.files.begin()->second;
    const std::string id = std::to_string(Files.size() + 1);
    Files.emplace(id, UploadedFile{file.content_type, file.content});
    const std::string name =
        std::filesystem::path(file.filename).filename().string();  // some senders give the whole path
    const std::string url = Format("{0}/files/{1}/{2}", Url(), id, name.empty() ? "file" : PercentEncode(name));
    const std::string_view type = Trim(call.Parts[0]);
    const bool isReferred = type == "QuorvProcess" || type == "DataSourceFile";
    return Of(isReferred ? url + "?uri=" + PercentEncode(url) : url);
  }

  Answer GetFile(const Call& call) {
    const auto file = Files.find(call.Parts[0]);
    if (file == Files.end()) throw Refusal{404, "There is no such file."};
    return {200, file->second.Bytes, file->second.Type.empty() ? "application/octet-stream" : file->second.Type};
  }

  Answer GetPicture(const Call& call) {
    for (const FullPlacemarkPtr& placemark : Site.Placemarks)
      if (placemark->Id == call.Parts[0]) return {200, SymbolPicture(*ParseColour(placemark->MainColor), 256), PNG};
    throw Refusal{404, "There is no such picture."};
  }

  Answer GetLogo(const Call& call) {
    const Guid id = GuidOf(call.Parts[0] + call.Parts[1]);
    const auto hue = static_cast<float>(std::hash<Guid>()(id) % 100) / 100;
    const Colour colour{0.3f + 0.5f * hue, 0.35f, 0.8f - 0.5f * hue, 1};
    return {200, SymbolPicture(colour, static_cast<int>(std::clamp(call.Number("width"), 16.0, 1024.0))), PNG};
  }

  // ---- geodata ----

  static std::array<int, 3> ZoomXY(const std::string& tile) {
    const std::vector<std::string> numbers = Split(tile, '-');
    std::array<int, 3> parts{};
    for (std::size_t i = 0; i < parts.size(); ++i) {
      const auto number = numbers.size() == parts.size() ? ParseInteger(numbers[i]) : std::nullopt;
      if (!number) throw Refusal{400, "A tile is zoom-x-y, not " + tile + "."};
      parts[i] = static_cast<int>(*number);
    }
    return parts;
  }

  Answer GetTileAddress(const Call& call) {
    ZoomXY(call.Parts[1]);
    const std::string kind = call.Parts[2] == "BingElevation" ? "terrain" : "tiles/" + call.Parts[2];
    return {200, Format(R"({{"Value":{0}}})", ToJson(Url() + "/" + kind + "/" + call.Parts[1]))};
  }

  Answer GetTerrain(const Call& call) {
    const auto [zoom, x, y] = ZoomXY(call.Parts[0]);
    return {200, Pictures.TerrainTile(TileId(x, y, zoom)), "application/octet-stream"};
  }
  Answer GetMapTile(const Call& call) {
    const auto [zoom, x, y] = ZoomXY(call.Parts[1]);
    return {200, Pictures.MapTile(x, y, zoom, call.Parts[0].find("Roads") != std::string::npos), PNG};
  }
  Answer GetCoverageTile(const Call& call) {
    const auto number = [&](const char* name) { return static_cast<int>(call.Number(name)); };
    return {200, Pictures.MapTile(number("x"), number("y"), number("z"), true), PNG};
  }

  double HeightAt(double latitude, double longitude, bool isEllipsoidal) const {
    return Site.EllipsoidalHeight(Site.PointOf(latitude, longitude)) - (isEllipsoidal ? 0 : Site.Undulation());
  }
  Answer GetHeight(const Call& call) {
    const double height = HeightAt(call.Number("latitude"), call.Number("longitude"), call.Parts[1] == "ellipsoidal");
    return Of(ValueViewModel<double>{height});
  }
  Answer GetUndulation(const Call&) { return Of(ValueViewModel<double>{Site.Undulation()}); }

  static std::vector<double> Numbers(const std::string& list) {
    std::vector<double> numbers;
    for (const std::string& text : Split(list, ',')) {
      const auto number = ParseDouble(text);
      if (!number) throw Refusal{400, "Expected numbers, not " + list + "."};
      numbers.push_back(*number);
    }
    return numbers;
  }
  Answer ListHeights(const Call& call) {
    const std::vector<double> points = Numbers(call.Query("points"));
    std::vector<double> heights;
    for (std::size_t i = 0; i + 1 < points.size(); i += 2)
      heights.push_back(HeightAt(points[i], points[i + 1], call.Query("heights") == "ellipsoid"));
    return {200, HeightsAnswer("elevations", heights)};
  }
  Answer ListUndulations(const Call& call) {
    return {200,
            HeightsAnswer("offsets", std::vector<double>(Numbers(call.Query("points")).size() / 2, Site.Undulation()))};
  }
  // From the south-western corner eastwards, then northwards.
  Answer ListHeightsInBounds(const Call& call) {
    const std::vector<double> bounds = Numbers(call.Query("bounds"));
    const int rows = static_cast<int>(call.Number("rows")), columns = static_cast<int>(call.Number("cols"));
    if (bounds.size() != 4 || rows < 2 || columns < 2 || rows * columns > 1024)
      throw Refusal{400, "The bounds or the grid are wrong."};
    std::vector<double> heights;
    for (int row = 0; row < rows; ++row)
      for (int column = 0; column < columns; ++column)
        heights.push_back(HeightAt(std::lerp(bounds[0], bounds[2], row / (rows - 1.0)),
                                   std::lerp(bounds[1], bounds[3], column / (columns - 1.0)),
                                   call.Query("heights") == "ellipsoid"));
    return {200, HeightsAnswer("elevations", heights)};
  }

  // ---- models ----

  std::string ModelNode() const { return GuidOf("source models").Text() + "|1|pavilion|0"; }

  Answer ListModelSources(const Call&) {
    constexpr int MODEL_FILE = 4;
    return {200, Format(R"([{{"Id":"{0}","Slug":"models","Type":{1}}}])", GuidOf("source models"), MODEL_FILE)};
  }
  Answer ListModelNodes(const Call& call) {
    const SitePoint place{12, -14};
    const SitePoint centre = Site.PointOf(call.Number("latitude"), call.Number("longitude"));
    if (std::hypot(place.East - centre.East, place.North - centre.North) > call.Number("radiusInMeters"))
      return {200, "[]"};
    const GeoCoordinate origin = Site.CoordinateOf(place),
                        southWest = Site.CoordinateOf({place.East - 5, place.North - 4}),
                        northEast = Site.CoordinateOf({place.East + 5, place.North + 4});
    return {
        200,
        Format(
            R"([{{"CompositeId":"{0}","LayerGroup":"{1}","Type":2,"AltitudeMode":1,"IsInteractive":true,)"
            R"("Origin":{{"Latitude":{2},"Longitude":{3},"Altitude":{4},"HasAltitude":true}},)"
            R"("BoundingBox":{{"SouthWest":{{"Latitude":{5},"Longitude":{6}}},"NorthEast":{{"Latitude":{7},"Longitude":{8}}}}},)"
            R"("Metadata":{{"NodeType":2,"CullMode":0,"Orientation":{{"Pitch":0,"Roll":0,"Yaw":0}}}}}}])",
            ModelNode(), TeamOf(call).Layers.front().Id, origin.Latitude, origin.Longitude,
            Site.EllipsoidalHeight(place), southWest.Latitude, southWest.Longitude, northEast.Latitude,
            northEast.Longitude)};
  }
  Answer GetModelResource(const Call& call) {
    if (call.Parts[2] != ModelNode() || call.Parts[3] != "Mesh") throw Refusal{404, "There is no such resource."};
    return {200, HouseModel(8, 3.5, 6), "model/gltf-binary"};
  }
  Answer GetModelElement(const Call& call) {
    if (call.Parts[2] != ModelNode() || call.Parts[3] != "0") throw Refusal{404, "There is no such element."};
    return {200, R"({"Id":"0","Attributes":{"Name":"Pavilion","Storeys":"1"}})"};
  }

  // ---- public services ----

  LocationViewModel Centre() const {
    const GeoCoordinate place = Site.CoordinateOf({});
    return {place.Latitude, place.Longitude};
  }
  Answer FindPlace(const Call& call) {
    PlaceViewModel found;
    CandidateViewModel street;
    street.Name = "Demo Street";
    street.FormattedAddress = "Demo Street 1, Demo Town";
    street.Geometry.Location = Centre();
    street.PlaceId = "demo-street";
    const std::string wanted = ToLowerInvariant(call.Query("input"));
    if (ToLowerInvariant(street.FormattedAddress).find(wanted) != std::string::npos)
      found.Candidates.push_back(street);
    else
      found.Status = PlacesStatusCodeViewModel::ZERO_RESULTS;
    return {200, Format(R"({{"candidates":{0},"status":"{1}"}})", ToJson(found.Candidates), ToText(found.Status))};
  }

  Answer GetStreetView(const Call& call) {
    const std::vector<double> place = Numbers(call.Query("location"));
    if (place.size() != 2) throw Refusal{400, "The location is a latitude and a longitude."};
    return {200,
            Pictures.StreetView(place[0], place[1], call.Number("heading"), call.Number("pitch"), STREET_VIEW_PIXELS),
            "image/jpeg"};
  }
  Answer DescribeStreetView(const Call& call) {
    const std::vector<double> place = Numbers(call.Query("location"));
    if (place.size() != 2) throw Refusal{400, "The location is a latitude and a longitude."};
    const SitePoint point = Site.PointOf(place[0], place[1]);
    if (std::hypot(point.East, point.North) > 300) return {200, R"({"status":"ZERO_RESULTS"})"};
    return {
        200,
        Format(
            R"({{"status":"OK","date":"2024-05","location":{{"lat":{0},"lng":{1}}},"pano_id":"demo","copyright":"Demo"}})",
            place[0], place[1])};
  }
  Answer Locate(const Call&) { return {200, Format(R"({{"location":{0},"accuracy":25}})", ToJson(Centre()))}; }
  Answer GetReceiverAccuracy(const Call&) { return {200, "0.02"}; }
  Answer Accept(const Call&) { return {200, "true"}; }

  // ---- switches ----

  Answer SwitchFault(const Call& call) {
    const auto number = [&](const char* name, double otherwise) {
      return ParseDouble(call.Query(name)).value_or(otherwise);
    };
    Faults.push_back({call.Query("path"), static_cast<int>(number("status", 0)), number("delay", 0),
                      number("cut", 0) != 0, number("garble", 0) != 0, static_cast<int>(number("times", -1))});
    return {204, ""};
  }
  Answer SwitchMend(const Call&) {
    Faults.clear();
    return {204, ""};
  }
  Answer SwitchExpire(const Call&) {
    Tokens.clear();
    return {204, ""};
  }
  Answer ListRequests(const Call&) { return Of(Seen); }

  std::string Url() const { return "http://127.0.0.1:" + std::to_string(Port); }

  DemoSite Site;
  SitePictures Pictures;
  std::vector<Route> Routes;
  httplib::Server Http;
  std::thread Thread;
  int Port = 0;

  mutable std::mutex Mutex;  // for everything below and for the site
  std::map<std::string, const DemoSite::Identity*> Tokens;
  std::map<std::string, UploadedFile> Files;
  std::vector<Fault> Faults;
  std::vector<Request> Seen;
  std::ofstream Record;
  int Created = 0;
};

DemoServer::DemoServer(const Options& options) : _state(std::make_unique<State>(options)) {}
DemoServer::~DemoServer() = default;

std::string DemoServer::Url() const { return _state->Url(); }

void DemoServer::Fail(Fault fault) {
  const std::lock_guard lock(_state->Mutex);
  _state->Faults.push_back(std::move(fault));
}

void DemoServer::Mend() {
  const std::lock_guard lock(_state->Mutex);
  _state->Faults.clear();
}

void DemoServer::ExpireTokens() {
  const std::lock_guard lock(_state->Mutex);
  _state->Tokens.clear();
}

std::vector<DemoServer::Request> DemoServer::Requests() const {
  const std::lock_guard lock(_state->Mutex);
  return _state->Seen;
}

}  // namespace plom
