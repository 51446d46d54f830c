#include "DemoServer.h"

#include <httplib.h>
#include <sys/socket.h>

#include <condition_variable>
#include <fstream>
#include <thread>

#include "DemoService.h"
#include "Graphics.h"
#include "GrowingThreadPool.h"
#include "RoughConnections.h"

namespace plom {

PLOM_DESCRIBE(DemoServer::Request, Method, Target, Headers, Body, Status)

namespace {

constexpr int THREADS = 256;
constexpr int WAITING_CONNECTIONS = 256;  // the library's own five make a crowd wait seconds for its next try
constexpr const char* SESSION_HEADER = "DranokSessionId";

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

}  // namespace

struct DemoServer::State {
  explicit State(const Options& options)
      : Organisation(options.Site.empty() ? DemoSite::DemoDescription() : options.Site),
        IsOwnSite(options.Site.empty()) {
    if (!options.Record.empty()) {
      Record.open(options.Record, std::ios::trunc);
      if (!Record) throw std::runtime_error("The record " + options.Record.string() + " cannot be written.");
    }
    AddRoutes();
    Http.new_task_queue = [] { return new GrowingThreadPool(THREADS); };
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
    Organisation.Url = "http://127.0.0.1:" + std::to_string(Port);
    listen(listener, WAITING_CONNECTIONS);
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

    const auto add = [this](const char* method, const char* path, auto handler) {
      Organisation.Routes.push_back({method, Split(path, '/'), Access::Everyone,
                                     [this, handler](const Call& call) { return (this->*handler)(call); }, false});
    };
    add("POST", "/demo/fail", &State::SwitchFault);
    add("POST", "/demo/speed", &State::SwitchSpeed);
    add("POST", "/demo/close-source", &State::SwitchSource);
    add("POST", "/demo/mend", &State::SwitchMend);
    add("POST", "/demo/expire-tokens", &State::SwitchExpire);
    add("POST", "/demo/end-shared-links", &State::SwitchEndSharedLinks);
    add("POST", "/demo/move", &State::SwitchMove);
    add("GET", "/demo/requests", &State::ListRequests);
  }

  // ---- one request ----

  // A body after 204 would be read as the next answer on its connection.
  static Answer FaultAnswer(int status) { return {status, status == 204 ? "" : R"("Refused for a test.")"}; }

  void Serve(const httplib::Request& http, httplib::Response& response) {
    HandleLate(http.path == "/demo/mend");
    const Fault fault = TakeFault(http.target);
    if (fault.DelaySeconds > 0) Delay(fault.DelaySeconds);
    if (fault.IsAnswerLost && fault.StoredAfterSeconds > 0) {
      Postpone(http, fault.StoredAfterSeconds);
      return LoseAnswer(fault.Status, response);
    }
    Answer answer = fault.Status != 0 && !fault.IsAnswerLost ? FaultAnswer(fault.Status) : Handle(http);
    if (fault.IsGarbled)
      for (std::size_t i = answer.Body.size() / 3; i < answer.Body.size(); i += 7) answer.Body[i] = '\x01';
    Remember(http, fault.IsCut ? 0 : answer.Status);
    if (fault.IsAnswerLost) return LoseAnswer(fault.Status, response);
    if (fault.IsCut) {
      const auto half = std::make_shared<std::string>(answer.Body.substr(0, answer.Body.size() / 2));
      response.set_content_provider(answer.Body.size() + 1000, answer.Type.c_str(),
                                    [half](std::size_t, std::size_t, httplib::DataSink& sink) {
                                      sink.write(half->data(), half->size());
                                      return false;
                                    });
      return;
    }
    Respond(answer, response);
  }

  static void Respond(const Answer& answer, httplib::Response& response) {
    response.status = answer.Status;
    response.set_content(answer.Body, answer.Type);
  }
  static void LoseAnswer(int gatewayStatus, httplib::Response& response) {
    if (gatewayStatus == 0) RoughConnection::Current()->Break();
    Respond(FaultAnswer(gatewayStatus), response);
  }

  void Postpone(const httplib::Request& http, double seconds) {
    const std::lock_guard lock(LateMutex);
    Late.push_back({std::chrono::steady_clock::now() + std::chrono::duration<double>(seconds), http});
  }
  // Nobody can tell whether it happens when it is due or just before the next one asks.
  void HandleLate(bool isAllDue = false) {
    const std::lock_guard lock(LateMutex);
    for (auto late = Late.begin(); late != Late.end();) {
      if (!isAllDue && late->Due > std::chrono::steady_clock::now()) {
        ++late;
        continue;
      }
      Remember(late->Http, Handle(late->Http).Status);
      late = Late.erase(late);
    }
  }

  // Who has no identity yet must be let in.
  Answer Handle(const httplib::Request& http, const DemoSite::Identity* identity = nullptr) {
    try {
      Call call{http, {}};
      const std::vector<std::string> path = Split(http.path, '/');
      for (const Route& route : Organisation.Routes) {
        if (http.method != route.Method || !Fits(route.Path, path, call.Parts)) continue;
        std::unique_lock lock(Mutex);
        call.Identity = identity;
        if (!identity) CheckAccess(route, call);
        if (!route.IsConcurrent) return route.Handle(call);
        lock.unlock();
        return Draw(route, call);
      }
      throw Refusal{404, "There is nothing at " + http.path + "."};
    } catch (const Refusal& refusal) {
      return {refusal.Status, ToJson(refusal.Reason)};
    } catch (const std::exception& error) {
      return {500, ToJson(std::string(error.what()))};
    }
  }

  // The demo's own site looks the same on every server of the process, so that its tests draw it once.
  Answer Draw(const Route& route, const Call& call) const {
    static std::mutex mutex;
    static std::map<std::string, Answer> drawn;  // by target
    if (!IsOwnSite) return route.Handle(call);
    {
      const std::lock_guard lock(mutex);
      if (const auto known = drawn.find(call.Http.target); known != drawn.end()) return known->second;
    }
    const Answer answer = route.Handle(call);
    const std::lock_guard lock(mutex);
    return drawn.emplace(call.Http.target, answer).first->second;
  }

  void CheckAccess(const Route& route, Call& call) {
    if (route.Needs == Access::Everyone) return;
    if (!call.Http.has_header(SESSION_HEADER))
      throw Refusal{400, std::string("The header ") + SESSION_HEADER + " is missing."};
    if (route.Needs == Access::Session) return;
    const std::string header = call.Http.get_header_value("Authorization");
    const auto found =
        header.starts_with("bearer ") ? Organisation.Tokens.find(header.substr(7)) : Organisation.Tokens.end();
    if (found == Organisation.Tokens.end()) throw Refusal{401, "The access token is not valid."};
    call.Identity = found->second;
    // Paths of a team start with the company's and the team's slug.
    const bool isOfTeam =
        route.Path.size() > 4 && std::find(route.Path.begin(), route.Path.end(), "teams") != route.Path.end();
    if (isOfTeam && !Opens(*call.Identity, call.Parts[0], call.Parts[1]))
      throw Refusal{403, Format("This identity may not open {0}/{1}.", call.Parts[0], call.Parts[1])};
  }

  void Delay(double seconds) {
    std::unique_lock lock(Mutex);
    ++DelayedRequests;
    const int mended = TimesMended;
    Mended.wait_for(lock, std::chrono::duration<double>(seconds), [&] { return TimesMended != mended; });
    --DelayedRequests;
  }

  void ClearFaults() {
    HandleLate(true);
    const std::lock_guard lock(Mutex);
    EndFaults();
  }
  void EndFaults() {
    Faults.clear();
    Organisation.ClosedSources.clear();
    Http.Line.SetBytesPerSecond(0);
    ++TimesMended;
    Mended.notify_all();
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

  // ---- switches ----

  Answer SwitchFault(const Call& call) {
    const auto number = [&](const char* name, double otherwise) {
      return ParseDouble(call.Query(name)).value_or(otherwise);
    };
    Faults.push_back({call.Query("path"), static_cast<int>(number("status", 0)), number("delay", 0),
                      number("cut", 0) != 0, number("garble", 0) != 0, number("lost", 0) != 0,
                      number("stored-after", 0), static_cast<int>(number("times", -1))});
    return {204, ""};
  }
  Answer SwitchSpeed(const Call& call) {
    const auto bytes = ParseDouble(call.Query("bytes"));
    if (!bytes || *bytes < 0) throw Refusal{400, "bytes is a number, 0 or more."};
    Http.Line.SetBytesPerSecond(*bytes);
    return {204, ""};
  }
  Answer SwitchSource(const Call& call) {
    Organisation.ClosedSources.insert(call.Query("slug"));
    return {204, ""};
  }
  Answer SwitchMend(const Call&) {
    EndFaults();
    return {204, ""};
  }
  Answer SwitchExpire(const Call&) {
    Organisation.Tokens.clear();
    return {204, ""};
  }
  Answer SwitchEndSharedLinks(const Call&) {
    EndSharedLinks();
    return {204, ""};
  }
  Answer SwitchMove(const Call& call) {
    Move(call.Query("token"), call.Query("team"));
    return {204, ""};
  }
  void EndSharedLinks() {
    Organisation.Tokens.clear();  // all others are renewed
    ++Organisation.EndedLinks;
  }
  void Move(const std::string& token, const std::string& team) {
    const std::vector<std::string> slugs = Split(team, '/');
    const auto identity = std::ranges::find(Organisation.Site.Identities, token, &DemoSite::Identity::Token);
    if (slugs.size() != 2 || identity == Organisation.Site.Identities.end())
      throw Refusal{400, "token is an identity's, team has the form company/team."};
    identity->Teams = {{slugs[0], slugs[1]}};
  }
  Answer ListRequests(const Call&) { return Of(Seen); }

  DemoOrganisation Organisation;
  const bool IsOwnSite;
  std::vector<std::unique_ptr<DemoService>> Services;
  RoughHttpServer Http;
  std::thread Thread;
  int Port = 0;

  struct LateRequest {
    std::chrono::time_point<std::chrono::steady_clock, std::chrono::duration<double>> Due;
    httplib::Request Http;
  };
  std::mutex LateMutex;  // locked before the other one
  std::vector<LateRequest> Late;

  mutable std::mutex Mutex;  // for everything below and for the organisation
  std::vector<Fault> Faults;
  int DelayedRequests = 0;
  int TimesMended = 0;
  std::condition_variable Mended;
  std::vector<Request> Seen;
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
  const Answer answer = _state->Handle(http, &_state->Organisation.Site.Identities.front());
  return {answer.Status, answer.Body};
}

void DemoServer::Fail(Fault fault) {
  const std::lock_guard lock(_state->Mutex);
  _state->Faults.push_back(std::move(fault));
}

void DemoServer::CloseSource(std::string slug) {
  const std::lock_guard lock(_state->Mutex);
  _state->Organisation.ClosedSources.insert(std::move(slug));
}

void DemoServer::SetBytesPerSecond(double bytes) { _state->Http.Line.SetBytesPerSecond(bytes); }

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
  _state->HandleLate();
  const std::lock_guard lock(_state->Mutex);
  return _state->Seen;
}
int DemoServer::DelayedRequests() const {
  const std::lock_guard lock(_state->Mutex);
  return _state->DelayedRequests;
}

}  // namespace plom
