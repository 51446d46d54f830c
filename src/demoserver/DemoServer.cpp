/*
 * Runs an HTTP server on the local machine that passes requests to the services and can disturb
 * its own responses on demand. Each request first triggers postponed ones that are due, then takes
 * at most one fault, and then goes through route matching and the access check to a service's
 * handler. Tests control the faults through the methods of DemoServer or the routes under /demo/,
 * which change the same State. DataMutex protects that state and is held while most handlers run,
 * so these must not lock it again. PostponedMutex is always locked before it.
 */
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

// Lists the fields that ToJson writes to the request log and to the response of /demo/requests. A
// new field of Request must be added here to appear there.
PLOM_DESCRIBE(DemoServer::Request, Method, Target, Headers, Body, Status)

namespace {

// A delayed request keeps its thread until the delay ends, so this also limits how many requests
// can wait at once.
constexpr int MAX_THREADS = 256;
// The library allows only 5 connections that wait to be accepted. Further clients would try again only after seconds.
constexpr int MAX_PENDING_CONNECTIONS = 256;
constexpr const char* SESSION_HEADER = "DranokSessionId";

// Returns true if the path matches the route. Each {} in the route matches any segment, which is added to arguments.
bool MatchesRoute(const std::vector<std::string>& route, const std::vector<std::string>& path,
                  std::vector<std::string>& arguments) {
  // For example, the route /files/{}/{} and the path /files/3/a.jpg give the arguments "3" and
  // "a.jpg". A placeholder stands for exactly one segment, so paths of another length never match.
  if (route.size() != path.size()) return false;
  // The caller reuses one vector for all routes, and a route that matched only at its beginning
  // may have left arguments in it.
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
  // Everything that throws here on purpose comes before the thread starts. If a constructor
  // throws, the destructor does not run, and destroying a thread that was not joined would end the
  // program.
  explicit State(const Options& options)
      : Organisation(options.SitePath.empty() ? DemoSite::DemoDescriptionPath() : options.SitePath),
        IsDefaultSite(options.SitePath.empty()) {
    if (!options.RequestLogPath.empty()) {
      RequestLog.open(options.RequestLogPath, std::ios::trunc);
      if (!RequestLog)
        throw std::runtime_error("The record " + options.RequestLogPath.string() + " cannot be written.");
    }
    // Must precede the start of the thread, because HandleRequest reads the routes without a lock.
    AddRoutes();
    // The library takes ownership of the pool and deletes it.
    HttpServer.new_task_queue = [] { return new GrowingThreadPool(MAX_THREADS); };
    // In seconds. An idle connection occupies a thread of the pool, so a short time frees threads
    // early and lets the server stop quickly.
    HttpServer.set_keep_alive_timeout(1);
    HttpServer.set_tcp_nodelay(true);  // otherwise every second response on a connection takes 40 ms
    const auto handleRequest = [this](const httplib::Request& request, httplib::Response& httpResponse) {
      HandleRequestWithFaults(request, httpResponse);
    };
    // The library's own routing is not used: each of these methods leads to the same function, and
    // HandleRequest selects the route.
    HttpServer.Get(".*", handleRequest);
    HttpServer.Post(".*", handleRequest);
    HttpServer.Put(".*", handleRequest);
    HttpServer.Delete(".*", handleRequest);
    int listenerSocket = -1;
    // This replaces the library's default options, so address reuse must be set here; it allows a
    // restart on the same port while old connections are still closing. The callback also reveals
    // the socket, which is needed for listen below. It refers to a local variable, which is valid
    // because the library calls it while binding, within this constructor.
    HttpServer.set_socket_options([&](int socket) {
      const int isAddressReuseEnabled = 1;
      setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &isAddressReuseEnabled, sizeof(isAddressReuseEnabled));
      listenerSocket = socket;
    });
    Port = options.Port;
    // Port 0 lets the system choose a free port. Both branches report a failure as a negative
    // port.
    if (Port == 0)
      Port = HttpServer.bind_to_any_port("127.0.0.1");
    else if (!HttpServer.bind_to_port("127.0.0.1", Port))
      Port = -1;
    if (Port < 0)
      throw std::runtime_error(
          Format("Port {0} is taken: end the program that uses it, or choose another with --port.", options.Port));
    // The port is known only now, after the services were created. They must therefore read the
    // URL when they handle a request, not in their constructors.
    Organisation.ServerUrl = "http://127.0.0.1:" + std::to_string(Port);
    // The library already listens after binding. A second call for the same socket only changes
    // the length of its queue.
    listen(listenerSocket, MAX_PENDING_CONNECTIONS);
    // The constructor waits until the server runs, so that clients can connect at once and a stop
    // in the destructor is not lost.
    ServerThread = std::thread([this] { HttpServer.listen_after_bind(); });
    while (!HttpServer.is_running()) std::this_thread::yield();
  }

  // Joining here is necessary: the mutexes and lists declared below ServerThread are destroyed
  // before it, while its handlers still use them.
  ~State() {
    HttpServer.stop();
    ServerThread.join();
  }

  // HandleRequest takes the first route that matches, so the order of the services decides between
  // routes that overlap. The control routes come last.
  void AddRoutes() {
    for (const auto& createService :
         {MakeIdentityService, MakePlacemarksService, MakeDataCollectionService, MakeTagsService, MakeMediaService,
          MakeRealityCapturesService, MakeGeodataService, MakeModelsService, MakePlacesService, MakeTelemetryService})
      Services.push_back(createService(Organisation));

    const auto addRoute = [this](const char* method, const char* path, auto handler) {
      // Control routes need no session or token. They are not concurrent, so their handlers run
      // with DataMutex locked and change the state directly.
      Organisation.Routes.push_back({method, Split(path, '/'), Access::Everyone,
                                     [this, handler](const ApiCall& apiCall) { return (this->*handler)(apiCall); },
                                     false});
    };
    addRoute("POST", "/demo/fail", &State::HandleAddFault);
    addRoute("POST", "/demo/speed", &State::HandleSetBandwidth);
    addRoute("POST", "/demo/close-source", &State::HandleDisableDataSource);
    addRoute("POST", "/demo/mend", &State::HandleClearFaults);
    addRoute("POST", "/demo/expire-tokens", &State::HandleExpireTokens);
    addRoute("POST", "/demo/end-shared-links", &State::HandleEndSharedLinks);
    addRoute("POST", "/demo/move", &State::HandleMoveIdentity);
    addRoute("GET", "/demo/requests", &State::ListRequests);
  }

  // ---- handling of a request ----

  // Returns an error response. With the status 204 it has no body, because clients would read a body as the next
  // response.
  static ServiceResponse FaultResponse(int status) { return {status, status == 204 ? "" : R"("Refused for a test.")"}; }

  void HandleRequestWithFaults(const httplib::Request& httpRequest, httplib::Response& httpResponse) {
    // Must be called without DataMutex, because it handles requests that lock it. A request to
    // mend the server completes all postponed requests, even those not yet due.
    HandlePostponedRequests(httpRequest.path == "/demo/mend");
    const Fault fault = TakeFault(httpRequest.target);
    if (fault.DelaySeconds > 0) DelayRequest(fault.DelaySeconds);
    // The client loses the response now, but the change is made later. The request is logged only
    // when it is handled.
    if (fault.IsResponseLost && fault.HandledAfterSeconds > 0) {
      PostponeRequest(httpRequest, fault.HandledAfterSeconds);
      return LoseResponse(fault.Status, httpResponse);
    }
    // A status alone refuses the request without calling the service. Together with a lost
    // response, the service does its work and the status is what the client sees instead. So 503
    // alone changes nothing, while 504 with lost stores the data and still reports an error.
    ServiceResponse response =
        fault.Status != 0 && !fault.IsResponseLost ? FaultResponse(fault.Status) : HandleRequest(httpRequest);
    // Starts after the first third and overwrites every seventh byte, so the length stays the
    // same. In a body of 30 bytes these are the bytes 10, 17 and 24.
    if (fault.IsResponseGarbled)
      for (std::size_t i = response.Body.size() / 3; i < response.Body.size(); i += 7) response.Body[i] = '\x01';
    // A cut response is logged with the status 0, a lost one with the status that the service
    // returned.
    LogRequest(httpRequest, fault.IsResponseCut ? 0 : response.Status);
    if (fault.IsResponseLost) return LoseResponse(fault.Status, httpResponse);
    if (fault.IsResponseCut) {
      // Announces more bytes than it sends and then ends the transfer: for a body of 400 bytes it
      // announces 1400 and sends 200. The additional 1000 make even an empty body incomplete. The
      // library calls the provider after this function has returned, so the provider must own the
      // text.
      const auto halfBody = std::make_shared<std::string>(response.Body.substr(0, response.Body.size() / 2));
      httpResponse.set_content_provider(response.Body.size() + 1000, response.Type.c_str(),
                                        [halfBody](std::size_t, std::size_t, httplib::DataSink& sink) {
                                          sink.write(halfBody->data(), halfBody->size());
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
    // Without a gateway status the client sees a broken connection; otherwise it sees an error as
    // from a gateway between it and the server.
    if (gatewayStatus == 0) UnreliableConnection::Current()->Disconnect();
    WriteResponse(FaultResponse(gatewayStatus), httpResponse);
  }

  void PostponeRequest(const httplib::Request& httpRequest, double seconds) {
    // Stores a copy of the request, because the library's object does not outlive the connection's
    // handling.
    const std::lock_guard lock(PostponedMutex);
    PostponedRequests.push_back(
        {std::chrono::steady_clock::now() + std::chrono::duration<double>(seconds), httpRequest});
  }
  // Handles the postponed requests that are due, or all of them if isAllDue is true. Calling this before each request
  // is early enough, because clients see the changes only in later responses.
  void HandlePostponedRequests(bool isAllDue = false) {
    const std::lock_guard lock(PostponedMutex);
    // Due requests are handled in the order of their arrival, not of their due times. They go
    // directly to HandleRequest, past the faults, so none can be postponed again and change the
    // list during this loop.
    for (auto postponedRequest = PostponedRequests.begin(); postponedRequest != PostponedRequests.end();) {
      if (!isAllDue && postponedRequest->DueAt > std::chrono::steady_clock::now()) {
        ++postponedRequest;
        continue;
      }
      LogRequest(postponedRequest->OriginalRequest, HandleRequest(postponedRequest->OriginalRequest).Status);
      postponedRequest = PostponedRequests.erase(postponedRequest);
    }
  }

  // Calls the service for the request's route. If the caller passes an identity, its access rights are not checked.
  ServiceResponse HandleRequest(const httplib::Request& httpRequest, const DemoSite::Identity* identity = nullptr) {
    // Turns exceptions into responses, so handlers can refuse a request by throwing an HttpError.
    // Any other exception becomes a 500.
    try {
      ApiCall apiCall{httpRequest, {}};
      const std::vector<std::string> pathSegments = Split(httpRequest.path, '/');
      // Read without a lock, so routes must not be added once the server runs. A known path with
      // the wrong method also ends with the 404 below.
      for (const Route& route : Organisation.Routes) {
        if (httpRequest.method != route.Method || !MatchesRoute(route.Path, pathSegments, apiCall.PathArguments))
          continue;
        // Locked before the access check, because the tokens belong to the protected data.
        // Ordinary handlers keep the lock until they return, so they run one at a time.
        std::unique_lock lock(DataMutex);
        apiCall.Identity = identity;
        if (!identity) CheckAccess(route, apiCall);
        if (!route.IsConcurrent) return route.Handle(apiCall);
        // Concurrent handlers run without the lock, so that slow drawing does not hold up other
        // requests.
        lock.unlock();
        return HandleCached(route, apiCall);
      }
      throw HttpError{404, "There is nothing at " + httpRequest.path + "."};
    } catch (const HttpError& refusal) {
      return {refusal.Status, ToJson(refusal.Reason)};
    } catch (const std::exception& error) {
      return {500, ToJson(std::string(error.what()))};
    }
  }

  // Returns a cached response if the server has the default site, which is the same on each server of this process.
  // This makes tests with many servers faster.
  ServiceResponse HandleCached(const Route& route, const ApiCall& apiCall) const {
    // Shared by all servers of the process, and the key has neither the method nor the port. A
    // concurrent route must therefore use GET and depend only on its target; its response must not
    // contain the server's URL or data that changes. Access was checked before, also for responses
    // from the cache.
    static std::mutex cacheMutex;
    static std::map<std::string, ServiceResponse> responseCache;  // by target
    if (!IsDefaultSite) return route.Handle(apiCall);
    {
      const std::lock_guard lock(cacheMutex);
      if (const auto cachedResponse = responseCache.find(apiCall.OriginalRequest.target);
          cachedResponse != responseCache.end())
        return cachedResponse->second;
    }
    // Runs without cacheMutex, so two threads may create the same response at the same time. Then
    // emplace keeps the first, and both return it. A handler that throws leaves nothing in the
    // cache.
    const ServiceResponse response = route.Handle(apiCall);
    const std::lock_guard lock(cacheMutex);
    return responseCache.emplace(apiCall.OriginalRequest.target, response).first->second;
  }

  // The levels build on each other: a session needs the header, an identity needs the header and a
  // valid token. Failures give 400 without the header, 401 without a valid token and 403 for a
  // foreign team. Needs DataMutex to be locked.
  void CheckAccess(const Route& route, ApiCall& apiCall) {
    if (route.RequiredAccess == Access::Everyone) return;
    if (!apiCall.OriginalRequest.has_header(SESSION_HEADER))
      throw HttpError{400, std::string("The header ") + SESSION_HEADER + " is missing."};
    if (route.RequiredAccess == Access::Session) return;
    const std::string authorizationHeader = apiCall.OriginalRequest.get_header_value("Authorization");
    // The scheme must be in lower case. "bearer " has 7 characters, and the token follows.
    const auto accessToken = authorizationHeader.starts_with("bearer ")
                                 ? Organisation.AccessTokens.find(authorizationHeader.substr(7))
                                 : Organisation.AccessTokens.end();
    if (accessToken == Organisation.AccessTokens.end()) throw HttpError{401, "The access token is not valid."};
    apiCall.Identity = accessToken->second;
    // The first two arguments in a team's routes are the slugs of its company and of the team.
    const bool isTeamRoute =
        route.Path.size() > 4 && std::find(route.Path.begin(), route.Path.end(), "teams") != route.Path.end();
    if (isTeamRoute && !HasAccess(*apiCall.Identity, apiCall.PathArguments[0], apiCall.PathArguments[1]))
      throw HttpError{
          403, Format("This identity may not open {0}/{1}.", apiCall.PathArguments[0], apiCall.PathArguments[1])};
  }

  // The wait releases DataMutex, so other requests are handled meanwhile. It ends after the time
  // or as soon as faults are cleared. Comparing the count with its value at the start ignores
  // accidental wake-ups, and a delay that begins after a clearing is not ended by it.
  void DelayRequest(double seconds) {
    std::unique_lock lock(DataMutex);
    ++DelayedRequestCount;
    const int clearCountAtStart = FaultClearCount;
    FaultsClearedCondition.wait_for(lock, std::chrono::duration<double>(seconds),
                                    [&] { return FaultClearCount != clearCountAtStart; });
    --DelayedRequestCount;
  }

  void ClearFaults() {
    // Comes before the lock, because it locks PostponedMutex and then DataMutex itself.
    HandlePostponedRequests(true);
    const std::lock_guard lock(DataMutex);
    ClearFaultsWhileLocked();
  }
  // Call this only while DataMutex is locked.
  void ClearFaultsWhileLocked() {
    Faults.clear();
    Organisation.DisabledDataSources.clear();
    // 0 removes the limit.
    HttpServer.Bandwidth.SetBytesPerSecond(0);
    // Ends the delays that are in progress; the change of the count is what their condition tests.
    ++FaultClearCount;
    FaultsClearedCondition.notify_all();
  }

  // Returns the first fault for this target, or a fault without effect. Removes the fault after its last request.
  Fault TakeFault(const std::string& target) {
    const std::lock_guard lock(DataMutex);
    for (auto fault = Faults.begin(); fault != Faults.end(); ++fault) {
      // Control requests are exempt. Otherwise a fault with an empty path, which is part of every
      // target, could also block the request that clears it.
      if (target.starts_with("/demo/") || target.find(fault->Path) == std::string::npos) continue;
      // Copied first, because the next line may erase the original.
      const Fault matchingFault = *fault;
      // With 2 times, the first request leaves 1 and the second removes the fault. A value of 0 or
      // less is never counted down, so the fault stays until it is cleared. Later faults for the
      // same target take effect once this one is used up, which allows sequences.
      if (fault->Times > 0 && --fault->Times == 0) Faults.erase(fault);
      return matchingFault;
    }
    return {};
  }

  // Locks DataMutex, so it must not be called from a handler. Control requests are left out.
  void LogRequest(const httplib::Request& httpRequest, int status) {
    if (httpRequest.path.starts_with("/demo/")) return;
    Request loggedRequest{httpRequest.method, httpRequest.target, {}, httpRequest.body, status};
    // The library adds these four entries itself; the client did not send them.
    for (const auto& [headerName, headerValue] : httpRequest.headers)
      if (headerName != "REMOTE_ADDR" && headerName != "REMOTE_PORT" && headerName != "LOCAL_ADDR" &&
          headerName != "LOCAL_PORT")
        loggedRequest.Headers.emplace_back(headerName, headerValue);
    // The library keeps uploaded files apart from the body, so the log describes each in one line
    // instead of holding its content.
    for (const auto& [name, file] : httpRequest.files)
      loggedRequest.Body +=
          Format("{0}: {1}, {2}, {3} bytes\n", name, file.filename, file.content_type, file.content.size());
    const std::lock_guard lock(DataMutex);
    // Flushes each entry, so the log is complete while the server still runs. It must be written
    // before the next line moves the request away.
    if (RequestLog.is_open()) RequestLog << ToJson(loggedRequest) << std::endl;
    ReceivedRequests.push_back(std::move(loggedRequest));
  }

  // ---- requests that control the server ----

  ServiceResponse HandleAddFault(const ApiCall& apiCall) {
    const auto numberParameterOr = [&](const char* name, double defaultValue) {
      return ParseDouble(apiCall.QueryParameter(name)).value_or(defaultValue);
    };
    // The values follow the order of the fields in Fault. Without a times parameter the fault
    // lasts until it is cleared. For example, path=/inbbox&status=503&times=2 refuses the next two
    // box searches.
    Faults.push_back({apiCall.QueryParameter("path"), static_cast<int>(numberParameterOr("status", 0)),
                      numberParameterOr("delay", 0), numberParameterOr("cut", 0) != 0,
                      numberParameterOr("garble", 0) != 0, numberParameterOr("lost", 0) != 0,
                      numberParameterOr("stored-after", 0), static_cast<int>(numberParameterOr("times", -1))});
    return {204, ""};
  }
  ServiceResponse HandleSetBandwidth(const ApiCall& apiCall) {
    const auto bytesPerSecond = ParseDouble(apiCall.QueryParameter("bytes"));
    if (!bytesPerSecond || *bytesPerSecond < 0) throw HttpError{400, "bytes is a number, 0 or more."};
    HttpServer.Bandwidth.SetBytesPerSecond(*bytesPerSecond);
    return {204, ""};
  }
  ServiceResponse HandleDisableDataSource(const ApiCall& apiCall) {
    // From now on placemark searches leave out the records of this source and report a partial
    // success.
    Organisation.DisabledDataSources.insert(apiCall.QueryParameter("slug"));
    return {204, ""};
  }
  ServiceResponse HandleClearFaults(const ApiCall&) {
    // The postponed requests were already handled by HandleRequestWithFaults, which recognizes
    // this path. ClearFaults cannot be called here, because it would lock DataMutex a second time.
    ClearFaultsWhileLocked();
    return {204, ""};
  }
  ServiceResponse HandleExpireTokens(const ApiCall&) {
    // Requests with an old token now get a 401 until the client obtains a new one.
    Organisation.AccessTokens.clear();
    return {204, ""};
  }
  ServiceResponse HandleEndSharedLinks(const ApiCall&) {
    EndSharedLinks();
    return {204, ""};
  }
  ServiceResponse HandleMoveIdentity(const ApiCall& apiCall) {
    MoveIdentityToTeam(apiCall.QueryParameter("token"), apiCall.QueryParameter("team"));
    return {204, ""};
  }
  // Call this only while DataMutex is locked, as both the route and the method of DemoServer do.
  void EndSharedLinks() {
    Organisation.AccessTokens.clear();  // users of shared links cannot renew their token; all others can
    ++Organisation.SharedLinkExpiryCount;
  }
  // Finds the identity by its token in the site's description and replaces all its teams by this
  // one, for example "company/team". Call it only while DataMutex is locked.
  void MoveIdentityToTeam(const std::string& token, const std::string& team) {
    const std::vector<std::string> companyAndTeam = Split(team, '/');
    const auto identity = std::ranges::find(Organisation.Site.Identities, token, &DemoSite::Identity::Token);
    if (companyAndTeam.size() != 2 || identity == Organisation.Site.Identities.end())
      throw HttpError{400, "The token must be an identity's, and the team must be company/team."};
    identity->Teams = {{companyAndTeam[0], companyAndTeam[1]}};
  }
  ServiceResponse ListRequests(const ApiCall&) { return JsonResponse(ReceivedRequests); }

  // Declared before Services, so that it exists when they are created and still exists when they
  // are destroyed.
  DemoOrganisation Organisation;
  const bool IsDefaultSite;
  std::vector<std::unique_ptr<DemoService>> Services;
  UnreliableHttpServer HttpServer;
  std::thread ServerThread;
  int Port = 0;

  struct PostponedRequest {
    // Counts in fractions of a second, so that a time with a delay given as a double can be stored
    // without a cast.
    std::chrono::time_point<std::chrono::steady_clock, std::chrono::duration<double>> DueAt;
    httplib::Request OriginalRequest;
  };
  std::mutex PostponedMutex;  // lock this before DataMutex
  std::vector<PostponedRequest> PostponedRequests;

  mutable std::mutex DataMutex;  // for all members below and for Organisation
  std::vector<Fault> Faults;
  // The requests that wait in DelayRequest at this moment, not a total.
  int DelayedRequestCount = 0;
  // Only ever increases; waiting requests detect a clearing by its change.
  int FaultClearCount = 0;
  std::condition_variable FaultsClearedCondition;
  std::vector<Request> ReceivedRequests;
  std::ofstream RequestLog;
};

DemoServer::DemoServer(const Options& options) : _state(std::make_unique<State>(options)) {}
// Ends delays, completes postponed requests and removes the bandwidth limit first. Otherwise the
// destructor of State would wait until the delayed requests are finished.
DemoServer::~DemoServer() { ClearFaults(); }

std::string DemoServer::Url() const { return _state->Organisation.ServerUrl; }

// Handles a request as the first identity of the site, directly in the caller's thread. It
// bypasses the connection, the faults, the access check and the log, so a test can change data as
// another user without disturbing what it observes. The fields that the library would fill from a
// connection are set by hand.
DemoServer::Reply DemoServer::SendColleagueRequest(const std::string& method, const std::string& target,
                                                   const std::string& body) {
  httplib::Request httpRequest;
  httpRequest.method = method;
  httpRequest.target = target;
  httpRequest.path = target.substr(0, target.find('?'));
  httpRequest.body = body;
  if (httpRequest.path != target)
    for (const std::string& parameter : Split(target.substr(httpRequest.path.size() + 1), '&')) {
      // Names and values are decoded only after splitting, so an encoded & or = within a value
      // does not separate anything.
      const std::size_t equalsSign = parameter.find('=');
      httpRequest.params.emplace(PercentDecode(parameter.substr(0, equalsSign)),
                                 PercentDecode(parameter.substr(equalsSign + 1)));
    }
  // The site must have at least one identity.
  const ServiceResponse response = _state->HandleRequest(httpRequest, &_state->Organisation.Site.Identities.front());
  return {response.Status, response.Body};
}

void DemoServer::AddFault(Fault fault) {
  const std::lock_guard lock(_state->DataMutex);
  _state->Faults.push_back(std::move(fault));
}

void DemoServer::DisableDataSource(std::string slug) {
  const std::lock_guard lock(_state->DataMutex);
  _state->Organisation.DisabledDataSources.insert(std::move(slug));
}

void DemoServer::SetBytesPerSecond(double bytes) { _state->HttpServer.Bandwidth.SetBytesPerSecond(bytes); }

void DemoServer::ClearFaults() { _state->ClearFaults(); }

void DemoServer::ExpireTokens() {
  const std::lock_guard lock(_state->DataMutex);
  _state->Organisation.AccessTokens.clear();
}

void DemoServer::EndSharedLinks() {
  const std::lock_guard lock(_state->DataMutex);
  _state->EndSharedLinks();
}

// A wrong token or team throws an HttpError to the caller here, whereas the route turns it into a
// 400.
void DemoServer::MoveIdentityToTeam(const std::string& token, const std::string& team) {
  const std::lock_guard lock(_state->DataMutex);
  _state->MoveIdentityToTeam(token, team);
}

std::vector<DemoServer::Request> DemoServer::Requests() const {
  // Completes requests that became due since the last one arrived, so they appear in the list. It
  // must run before the lock below, because it locks DataMutex itself.
  _state->HandlePostponedRequests();
  const std::lock_guard lock(_state->DataMutex);
  return _state->ReceivedRequests;
}
// Lets a test wait until a request is really being held up before it goes on.
int DemoServer::DelayedRequestCount() const {
  const std::lock_guard lock(_state->DataMutex);
  return _state->DelayedRequestCount;
}

}  // namespace plom
