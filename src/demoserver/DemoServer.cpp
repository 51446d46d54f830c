#include "DemoServer.h"

#include <httplib.h>
#include <sys/socket.h>

#include <condition_variable>
#include <fstream>
#include <thread>

#include "DemoService.h"
#include "Graphics.h"
#include "GrowingThreadPool.h"
#include "UnreliableConnections.h"

namespace plom {

PLOM_DESCRIBE(DemoServer::Request, Method, Target, Headers, Body, Status)

namespace {

constexpr int THREADS = 256;
constexpr int MAX_PENDING_CONNECTIONS = 256;  // the library allows only 5: more clients would wait seconds for a retry
constexpr const char* SESSION_HEADER = "DranokSessionId";

// Returns true if the path matches the route. Each {} in the route stands for any one segment, stored in arguments.
bool MatchesRoute(const std::vector<std::string>& route, const std::vector<std::string>& path,
                  std::vector<std::string>& arguments) {
  if (route.size() != path.size()) return false;
  arguments.clear();
  for (std::size_t i = 0; i < route.size(); ++i) {
    if (route[i] == "{}")
      arguments.push_back(path[i]);
    else if (route[i] != path[i])
      return false;
  }
  return true;
}

}  // namespace

struct DemoServer::State {
  explicit State(const Options& options)
      : Organisation(options.Site.empty() ? DemoSite::DemoDescription() : options.Site),
        IsDefaultSite(options.Site.empty()) {
    if (!options.Record.empty()) {
      Record.open(options.Record, std::ios::trunc);
      if (!Record) throw std::runtime_error("The record " + options.Record.string() + " cannot be written.");
    }
    AddRoutes();
    Http.new_task_queue = [] { return new GrowingThreadPool(THREADS); };
    Http.set_keep_alive_timeout(1);
    Http.set_tcp_nodelay(true);  // otherwise every second response on a connection takes 40 ms
    const auto handle = [this](const httplib::Request& request, httplib::Response& httpResponse) {
      Serve(request, httpResponse);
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
    Organisation.Url = "http://127.0.0.1:" + std::to_string(Port);
    listen(listener, MAX_PENDING_CONNECTIONS);
    Thread = std::thread([this] { Http.listen_after_bind(); });
    while (!Http.is_running()) std::this_thread::yield();
  }

  ~State() {
    Http.stop();
    Thread.join();
  }

  void AddRoutes() {
    for (const auto& make :
         {MakeIdentityService, MakePlacemarksService, MakeDataCollectionService, MakeTagsService, MakeMediaService,
          MakeRealityCapturesService, MakeGeodataService, MakeModelsService, MakePlacesService, MakeTelemetryService})
      Services.push_back(make(Organisation));

    const auto addRoute = [this](const char* method, const char* path, auto handler) {
      Organisation.Routes.push_back({method, Split(path, '/'), Access::Everyone,
                                     [this, handler](const Call& call) { return (this->*handler)(call); }, false});
    };
    addRoute("POST", "/demo/fail", &State::HandleFail);
    addRoute("POST", "/demo/speed", &State::HandleSpeed);
    addRoute("POST", "/demo/close-source", &State::HandleCloseSource);
    addRoute("POST", "/demo/mend", &State::HandleMend);
    addRoute("POST", "/demo/expire-tokens", &State::HandleExpireTokens);
    addRoute("POST", "/demo/end-shared-links", &State::HandleEndSharedLinks);
    addRoute("POST", "/demo/move", &State::HandleMove);
    addRoute("GET", "/demo/requests", &State::ListRequests);
  }

  // ---- handling of a request ----

  // Returns a response with an error. The status 204 has no body: clients would take it for the next response.
  static ServiceResponse FaultResponse(int status) { return {status, status == 204 ? "" : R"("Refused for a test.")"}; }

  void Serve(const httplib::Request& http, httplib::Response& httpResponse) {
    HandlePostponed(http.path == "/demo/mend");
    const Fault fault = TakeFault(http.target);
    if (fault.DelaySeconds > 0) Delay(fault.DelaySeconds);
    if (fault.IsResponseLost && fault.StoredAfterSeconds > 0) {
      Postpone(http, fault.StoredAfterSeconds);
      return LoseResponse(fault.Status, httpResponse);
    }
    ServiceResponse response = fault.Status != 0 && !fault.IsResponseLost ? FaultResponse(fault.Status) : Handle(http);
    if (fault.IsGarbled)
      for (std::size_t i = response.Body.size() / 3; i < response.Body.size(); i += 7) response.Body[i] = '\x01';
    RecordRequest(http, fault.IsCut ? 0 : response.Status);
    if (fault.IsResponseLost) return LoseResponse(fault.Status, httpResponse);
    if (fault.IsCut) {
      const auto firstHalf = std::make_shared<std::string>(response.Body.substr(0, response.Body.size() / 2));
      httpResponse.set_content_provider(response.Body.size() + 1000, response.Type.c_str(),
                                        [firstHalf](std::size_t, std::size_t, httplib::DataSink& sink) {
                                          sink.write(firstHalf->data(), firstHalf->size());
                                          return false;
                                        });
      return;
    }
    WriteResponse(response, httpResponse);
  }

  static void WriteResponse(const ServiceResponse& response, httplib::Response& httpResponse) {
    httpResponse.status = response.Status;
    httpResponse.set_content(response.Body, response.Type);
  }
  static void LoseResponse(int gatewayStatus, httplib::Response& httpResponse) {
    if (gatewayStatus == 0) UnreliableConnection::Current()->Break();
    WriteResponse(FaultResponse(gatewayStatus), httpResponse);
  }

  void Postpone(const httplib::Request& http, double seconds) {
    const std::lock_guard lock(PostponedMutex);
    PostponedRequests.push_back({std::chrono::steady_clock::now() + std::chrono::duration<double>(seconds), http});
  }
  // Handles postponed requests whose time has come. Called before each request, as nobody can notice them earlier.
  void HandlePostponed(bool isAllDue = false) {
    const std::lock_guard lock(PostponedMutex);
    for (auto postponed = PostponedRequests.begin(); postponed != PostponedRequests.end();) {
      if (!isAllDue && postponed->Due > std::chrono::steady_clock::now()) {
        ++postponed;
        continue;
      }
      RecordRequest(postponed->Http, Handle(postponed->Http).Status);
      postponed = PostponedRequests.erase(postponed);
    }
  }

  // Calls the service for the request's route. Access rights are checked only for requests without a given identity.
  ServiceResponse Handle(const httplib::Request& http, const DemoSite::Identity* identity = nullptr) {
    try {
      Call call{http, {}};
      const std::vector<std::string> path = Split(http.path, '/');
      for (const Route& route : Organisation.Routes) {
        if (http.method != route.Method || !MatchesRoute(route.Path, path, call.Arguments)) continue;
        std::unique_lock lock(Mutex);
        call.Identity = identity;
        if (!identity) CheckAccess(route, call);
        if (!route.IsConcurrent) return route.Handle(call);
        lock.unlock();
        return HandleCached(route, call);
      }
      throw HttpError{404, "There is nothing at " + http.path + "."};
    } catch (const HttpError& refusal) {
      return {refusal.Status, ToJson(refusal.Reason)};
    } catch (const std::exception& error) {
      return {500, ToJson(std::string(error.what()))};
    }
  }

  // Returns a cached response if the server has the default site, which is the same on each server of this process.
  // This makes tests with many servers faster.
  ServiceResponse HandleCached(const Route& route, const Call& call) const {
    static std::mutex mutex;
    static std::map<std::string, ServiceResponse> cache;  // by target
    if (!IsDefaultSite) return route.Handle(call);
    {
      const std::lock_guard lock(mutex);
      if (const auto cached = cache.find(call.Http.target); cached != cache.end()) return cached->second;
    }
    const ServiceResponse response = route.Handle(call);
    const std::lock_guard lock(mutex);
    return cache.emplace(call.Http.target, response).first->second;
  }

  void CheckAccess(const Route& route, Call& call) {
    if (route.Needs == Access::Everyone) return;
    if (!call.Http.has_header(SESSION_HEADER))
      throw HttpError{400, std::string("The header ") + SESSION_HEADER + " is missing."};
    if (route.Needs == Access::Session) return;
    const std::string header = call.Http.get_header_value("Authorization");
    const auto found =
        header.starts_with("bearer ") ? Organisation.Tokens.find(header.substr(7)) : Organisation.Tokens.end();
    if (found == Organisation.Tokens.end()) throw HttpError{401, "The access token is not valid."};
    call.Identity = found->second;
    // Paths of a team start with the company's and the team's slug.
    const bool isOfTeam =
        route.Path.size() > 4 && std::find(route.Path.begin(), route.Path.end(), "teams") != route.Path.end();
    if (isOfTeam && !HasAccess(*call.Identity, call.Arguments[0], call.Arguments[1]))
      throw HttpError{403, Format("This identity may not open {0}/{1}.", call.Arguments[0], call.Arguments[1])};
  }

  void Delay(double seconds) {
    std::unique_lock lock(Mutex);
    ++DelayedRequests;
    const int countBefore = ClearCount;
    FaultsCleared.wait_for(lock, std::chrono::duration<double>(seconds), [&] { return ClearCount != countBefore; });
    --DelayedRequests;
  }

  void ClearFaults() {
    HandlePostponed(true);
    const std::lock_guard lock(Mutex);
    EndFaults();
  }
  void EndFaults() {
    Faults.clear();
    Organisation.ClosedSources.clear();
    Http.Bandwidth.SetBytesPerSecond(0);
    ++ClearCount;
    FaultsCleared.notify_all();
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

  void RecordRequest(const httplib::Request& http, int status) {
    if (http.path.starts_with("/demo/")) return;
    Request request{http.method, http.target, {}, http.body, status};
    for (const auto& [name, value] : http.headers)
      if (name != "REMOTE_ADDR" && name != "REMOTE_PORT" && name != "LOCAL_ADDR" && name != "LOCAL_PORT")
        request.Headers.emplace_back(name, value);
    for (const auto& [name, file] : http.files)
      request.Body += Format("{0}: {1}, {2}, {3} bytes\n", name, file.filename, file.content_type, file.content.size());
    const std::lock_guard lock(Mutex);
    if (Record.is_open()) Record << ToJson(request) << std::endl;
    ReceivedRequests.push_back(std::move(request));
  }

  // ---- requests that control the server ----

  ServiceResponse HandleFail(const Call& call) {
    const auto number = [&](const char* name, double defaultValue) {
      return ParseDouble(call.Query(name)).value_or(defaultValue);
    };
    Faults.push_back({call.Query("path"), static_cast<int>(number("status", 0)), number("delay", 0),
                      number("cut", 0) != 0, number("garble", 0) != 0, number("lost", 0) != 0,
                      number("stored-after", 0), static_cast<int>(number("times", -1))});
    return {204, ""};
  }
  ServiceResponse HandleSpeed(const Call& call) {
    const auto bytes = ParseDouble(call.Query("bytes"));
    if (!bytes || *bytes < 0) throw HttpError{400, "bytes is a number, 0 or more."};
    Http.Bandwidth.SetBytesPerSecond(*bytes);
    return {204, ""};
  }
  ServiceResponse HandleCloseSource(const Call& call) {
    Organisation.ClosedSources.insert(call.Query("slug"));
    return {204, ""};
  }
  ServiceResponse HandleMend(const Call&) {
    EndFaults();
    return {204, ""};
  }
  ServiceResponse HandleExpireTokens(const Call&) {
    Organisation.Tokens.clear();
    return {204, ""};
  }
  ServiceResponse HandleEndSharedLinks(const Call&) {
    EndSharedLinks();
    return {204, ""};
  }
  ServiceResponse HandleMove(const Call& call) {
    Move(call.Query("token"), call.Query("team"));
    return {204, ""};
  }
  void EndSharedLinks() {
    Organisation.Tokens.clear();  // all tokens end; only users of shared links cannot get new ones
    ++Organisation.EndedLinkCount;
  }
  void Move(const std::string& token, const std::string& team) {
    const std::vector<std::string> slugs = Split(team, '/');
    const auto identity = std::ranges::find(Organisation.Site.Identities, token, &DemoSite::Identity::Token);
    if (slugs.size() != 2 || identity == Organisation.Site.Identities.end())
      throw HttpError{400, "The token must be an identity's, and the team must be company/team."};
    identity->Teams = {{slugs[0], slugs[1]}};
  }
  ServiceResponse ListRequests(const Call&) { return JsonResponse(ReceivedRequests); }

  DemoOrganisation Organisation;
  const bool IsDefaultSite;
  std::vector<std::unique_ptr<DemoService>> Services;
  UnreliableHttpServer Http;
  std::thread Thread;
  int Port = 0;

  struct PostponedRequest {
    std::chrono::time_point<std::chrono::steady_clock, std::chrono::duration<double>> Due;
    httplib::Request Http;
  };
  std::mutex PostponedMutex;  // lock this before Mutex
  std::vector<PostponedRequest> PostponedRequests;

  mutable std::mutex Mutex;  // for all members below and for Organisation
  std::vector<Fault> Faults;
  int DelayedRequests = 0;
  int ClearCount = 0;
  std::condition_variable FaultsCleared;
  std::vector<Request> ReceivedRequests;
  std::ofstream Record;
};

DemoServer::DemoServer(const Options& options) : _state(std::make_unique<State>(options)) {}
DemoServer::~DemoServer() { ClearFaults(); }

std::string DemoServer::Url() const { return _state->Organisation.Url; }

DemoServer::Reply DemoServer::Ask(const std::string& method, const std::string& target, const std::string& body) {
  httplib::Request http;
  http.method = method;
  http.target = target;
  http.path = target.substr(0, target.find('?'));
  http.body = body;
  if (http.path != target)
    for (const std::string& part : Split(target.substr(http.path.size() + 1), '&')) {
      const std::size_t sign = part.find('=');
      http.params.emplace(PercentDecode(part.substr(0, sign)), PercentDecode(part.substr(sign + 1)));
    }
  const ServiceResponse response = _state->Handle(http, &_state->Organisation.Site.Identities.front());
  return {response.Status, response.Body};
}

void DemoServer::Fail(Fault fault) {
  const std::lock_guard lock(_state->Mutex);
  _state->Faults.push_back(std::move(fault));
}

void DemoServer::CloseSource(std::string slug) {
  const std::lock_guard lock(_state->Mutex);
  _state->Organisation.ClosedSources.insert(std::move(slug));
}

void DemoServer::SetBytesPerSecond(double bytes) { _state->Http.Bandwidth.SetBytesPerSecond(bytes); }

void DemoServer::ClearFaults() { _state->ClearFaults(); }

void DemoServer::ExpireTokens() {
  const std::lock_guard lock(_state->Mutex);
  _state->Organisation.Tokens.clear();
}

void DemoServer::EndSharedLinks() {
  const std::lock_guard lock(_state->Mutex);
  _state->EndSharedLinks();
}

void DemoServer::Move(const std::string& token, const std::string& team) {
  const std::lock_guard lock(_state->Mutex);
  _state->Move(token, team);
}

std::vector<DemoServer::Request> DemoServer::Requests() const {
  _state->HandlePostponed();
  const std::lock_guard lock(_state->Mutex);
  return _state->ReceivedRequests;
}
int DemoServer::DelayedRequests() const {
  const std::lock_guard lock(_state->Mutex);
  return _state->DelayedRequests;
}

}  // namespace plom
