// A fixture with a local HTTP server. The test defines the responses, and the server records all requests.
#pragma once

#include <gtest/gtest.h>
#include <httplib.h>

#include <sys/socket.h>

#include <mutex>
#include <thread>

#include "AppSettings.h"
#include "HttpExchange.h"
#include "LogManager.h"
#include "TestRig.h"

namespace plom {

struct FakeResponse {
  int Status = 200;  // 0 closes the connection in the middle of the response
  std::string Body;
  std::string ContentType = "application/json";
};

// Listens on a free local port in its own thread and answers on the threads of a pool. _mutex
// guards _respondFunction and _requests, which the test and the pool share.
class FakeServer {
 public:
  using RespondFunction = std::function<FakeResponse(const httplib::Request&)>;

  FakeServer() {
    // Each open connection occupies a thread of the pool, so this number limits how many requests
    // can be answered at once. The server takes ownership of the pool.
    _server.new_task_queue = [] { return new httplib::ThreadPool(256); };
    // Idle connections end after a second, so they don't hold their threads or delay the shutdown
    // for long.
    _server.set_keep_alive_timeout(1);
    const auto handleRequest = [this](const httplib::Request& request, httplib::Response& response) {
      Handle(request, response);
    };
    _server.Get(".*", handleRequest);
    _server.Post(".*", handleRequest);
    _server.Put(".*", handleRequest);
    _server.Delete(".*", handleRequest);
    int listeningSocket = 0;
    // Called with the socket while bind_to_any_port runs, so listeningSocket is set before listen
    // needs it.
    _server.set_socket_options([&](int socket) { listeningSocket = socket; });
    _port = _server.bind_to_any_port("127.0.0.1");
    // Lets 256 connections wait instead of the library's 5, because some of many simultaneous requests would otherwise
    // get no response.
    listen(listeningSocket, 256);
    // The constructor returns once the server is running. Tests can then send requests at once,
    // and the destructor's stop has a running server to stop.
    _serverThread = std::thread([this] { _server.listen_after_bind(); });
    while (!_server.is_running()) std::this_thread::yield();
  }
  ~FakeServer() {
    // Makes listen_after_bind return. Without this, join would wait forever.
    _server.stop();
    _serverThread.join();
  }

  std::string Url() const { return "http://127.0.0.1:" + std::to_string(_port); }

  void SetResponse(RespondFunction respondFunction) {
    const std::lock_guard lock(_mutex);
    _respondFunction = std::move(respondFunction);
  }
  void SetResponse(int status, std::string body = {}) {
    // Captures copies, because the function is called long after the arguments are gone.
    SetResponse([=](const httplib::Request&) { return FakeResponse{status, body}; });
  }

  // Returns the requests since the last call.
  std::vector<httplib::Request> TakeRequests() {
    const std::lock_guard lock(_mutex);
    // Takes and clears the list under one lock, so no request is lost or returned twice.
    return std::exchange(_requests, {});
  }

 private:
  void Handle(const httplib::Request& request, httplib::Response& response) {
    RespondFunction respondFunction;
    {
      // The request is recorded before it is answered. The function is copied so that it runs
      // without the lock: it may then block, or call SetResponse, without stopping other requests.
      const std::lock_guard lock(_mutex);
      _requests.push_back(request);
      respondFunction = _respondFunction;
    }
    const FakeResponse fakeResponse = respondFunction(request);
    if (fakeResponse.Status == 0)
      return response.set_content_provider(1000, "application/json",
                                           [](std::size_t, std::size_t, httplib::DataSink& sink) {
                                             // Sends 1 of the 1000 announced bytes and then gives
                                             // up, so the client sees an incomplete body.
                                             sink.write("{", 1);
                                             return false;
                                           });
    response.status = fakeResponse.Status;
    response.set_content(fakeResponse.Body, fakeResponse.ContentType);
  }

  httplib::Server _server;
  std::thread _serverThread;
  int _port = 0;
  std::mutex _mutex;
  RespondFunction _respondFunction = [](const httplib::Request&) { return FakeResponse(); };
  std::vector<httplib::Request> _requests;
};

// Keeps the session's properties in memory, so each test starts with an empty session.
class TestSession : public IExecutionContext {
 protected:
  void Store(std::string_view name, std::any value) override { _properties.insert_or_assign(std::string(name), value); }
  bool Find(std::string_view name, std::any& value) const override {
    const auto found = _properties.find(std::string(name));
    // Leaves value unchanged if the name is unknown.
    if (found != _properties.end()) value = found->second;
    return found != _properties.end();
  }

 private:
  std::map<std::string, std::any> _properties;
};

// Creates logs that also write trace messages, so that tests can check all messages for secrets.
class TracingLogFactory : public ILogFactory {
 public:
  LogPtr GetLogger(std::string_view name) override { return std::make_shared<TracingLog>(std::string(name)); }

 private:
  class TracingLog : public CustomLog {
   public:
    using CustomLog::CustomLog;
    void LogTrace(std::string_view message) override { LogInfo(message); }
    // Code that asks before it builds a trace message must get true, or its messages would escape
    // the check.
    bool IsTraceEnabled() const override { return true; }
  };
};

// Sends the app's requests to the local server and runs routines frame by frame.
class BackendTest : public ::testing::Test {
 protected:
  explicit BackendTest(double maxClockPauseSeconds = 20) : Rig(maxClockPauseSeconds) {
    // A static is initialized once per process, so later tests keep the same factory. The comma
    // expression just supplies a value for it.
    static const bool isLogInstalled = (LogManager::SetFactory(std::make_shared<TracingLogFactory>()), true);
    (void)isLogInstalled;
    // The settings are shared by all tests, so each fixture overwrites the URLs with its own
    // server's port.
    AppSettings& appSettings = AppSettings::Instance();
    for (std::string* url :
         {&appSettings.BackendServerUrl, &appSettings.IdentityServerUrl, &appSettings.ElevationServerUrl,
          &appSettings.PlacesServerUrl, &appSettings.GeolocationServerUrl, &appSettings.CoverageTilesServerUrl})
      *url = Server.Url();
    Session->SetProperty("SessionId", Guid::New());
    SignIn("old-token", "link-token");
    struct HostComponent : Component {};
    RoutineHost = &SceneObject::Create("Host")->Add<HostComponent>();
  }
  // Runs before the members are destroyed, so the server still exists while HTTP is stopped.
  ~BackendTest() override { StopHttp(); }

  // Replaces the whole identity, so omitting sharedLinkToken clears the earlier one.
  void SignIn(const std::string& accessToken, const std::string& sharedLinkToken = {}) {
    const auto identity = std::make_shared<IdentityViewModel>();
    identity->AccessToken = accessToken;
    identity->RefreshToken = "refresh-token";
    identity->SharedLinkToken = sharedLinkToken;
    Session->SetProperty("IdentityData", IdentityPtr(identity));
  }

  // Runs frames until the routine is finished.
  template <class T>
  Task<T> Run(RoutineOf<T> routine) {
    return RunUntilFinished(AsTask(std::move(routine)));
  }
  Task<> Run(Routine routine) { return RunUntilFinished(AsTask(std::move(routine))); }
  template <class T>
  Task<T> RunUntilFinished(Task<T> task) {
    // Starts the task on the host, then runs frames. If it doesn't finish in time, the test fails
    // but continues with the unfinished task.
    RunCoroutine(task, *RoutineHost);
    EXPECT_TRUE(Rig.RunUntil([&] { return task.IsCompleted(); }));
    return task;
  }
  template <class T>
  T ResultOf(RoutineOf<T> routine) {
    return Run(std::move(routine)).Result();
  }
  // Returns the message of the routine's failure; empty if it succeeds.
  std::string ExceptionMessageOf(Routine routine) { return MessageOf(Run(std::move(routine)).Exception()); }

  template <class T>
  const Async<T>& RunUntilFinished(const Async<T>& operation) {
    // Only waits, because the operation has already been started. The returned reference is the
    // caller's own object.
    EXPECT_TRUE(Rig.RunUntil([&] { return operation.IsDone(); }));
    return operation;
  }

  // Declared first, so it is destroyed last, after the rig and the session.
  FakeServer Server;
  TestRig Rig;
  const SessionPtr Session = std::make_shared<TestSession>();
  Ref<Component> RoutineHost;
};

}  // namespace plom
