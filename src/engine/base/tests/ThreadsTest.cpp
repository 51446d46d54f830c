// These tests also run with the thread sanitizer.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <httplib.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <thread>

#include "Async.h"
#include "Clock.h"
#include "EngineLog.h"
#include "Event.h"
#include "Http.h"
#include "Jobs.h"
#include "MainThread.h"
#include "Sockets.h"
#include "TemporaryFolder.h"
#include "Text.h"

// Replaces the system's DNS lookup: while areDnsLookupsBlocked is true, each lookup waits, and then fails.
static std::atomic<bool> areDnsLookupsBlocked{false};
// The number of threads that wait in getaddrinfo() below. A test waits until it rises before
// moving the clock, and until it is 0 again before ending.
static std::atomic<int> blockedLookupCount{0};

// Has the name and signature of the C library's function, so lookups made in this process arrive
// here. It runs on whichever thread does the lookup, which is why the flag and the counter are
// atomic.
extern "C" int getaddrinfo(const char* node, const char* service, const addrinfo* hints, addrinfo** result) {
  // RTLD_NEXT searches after this definition and so finds the real function; a lookup that found
  // this one would recurse without end. The static variable is initialised once, even if several
  // threads arrive together.
  static const auto realGetaddrinfo = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
  if (!areDnsLookupsBlocked) return realGetaddrinfo(node, service, hints, result);
  ++blockedLookupCount;
  while (areDnsLookupsBlocked) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  --blockedLookupCount;
  return EAI_AGAIN;
}

namespace plom {
namespace {

// Makes a virtual clock the current one for the lifetime of the scope, so that tests let time
// limits pass with Advance() instead of waiting for them.
class VirtualClockScope {
 public:
  // maxClockPauseSeconds is real time: it limits how long running work may hold the virtual clock
  // still.
  explicit VirtualClockScope(double maxClockPauseSeconds)
      : Clock(std::make_shared<VirtualClock>(UtcTime(), maxClockPauseSeconds)) {
    SetCurrentClock(Clock);
  }
  ~VirtualClockScope() { SetCurrentClock(nullptr); }
  const std::shared_ptr<VirtualClock> Clock;
};

// Sleeps in real time, so it also works while a virtual clock is current. It has no time limit: an
// operation that never ends shows up as a hanging test.
void WaitUntilDone(const std::shared_ptr<AsyncOperation>& operation) {
  while (!operation->IsDone()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

// A local HTTP server with one path for each behaviour that the client has to cope with. The
// constructor returns only when the server is running, so a test can send requests at once. The
// handlers run on threads of the pool and use Port and _isStopping from there.
class Server {
 public:
  Server() {
    // Each request to /slow occupies a thread until the server stops, and one test sends 200
    // requests at once, 50 of them to /slow. The server takes ownership of the pool.
    _server.new_task_queue = [] { return new httplib::ThreadPool(256); };
    // Keeps idle connections from holding a thread of the pool for long.
    _server.set_keep_alive_timeout(1);
    // Joins the three headers with bars, so a missing one leaves a visible gap: "||a/b" means that
    // only Accept arrived.
    _server.Get("/echo", [](const httplib::Request& request, httplib::Response& response) {
      response.set_content(request.get_header_value("Authorization") + "|" + request.get_header_value("Secret") + "|" +
                               request.get_header_value("Accept"),
                           "text/plain");
    });
    _server.Post("/body", [](const httplib::Request& request, httplib::Response& response) {
      if (request.is_multipart_form_data())
        response.set_content(request.files.begin()->second.filename + "=" + request.files.begin()->second.content,
                             "text/plain");
      else
        response.set_content(request.body, "text/plain");
    });
    _server.Post("/away", [this](const httplib::Request&, httplib::Response& response) {
      response.set_redirect("http://localhost:" + std::to_string(Port) + "/body", 307);
    });
    _server.Get("/away", [this](const httplib::Request&, httplib::Response& response) {
      response.set_redirect("http://localhost:" + std::to_string(Port) + "/echo");
    });
    // Returns the target as received; the path member would already be decoded and hide changes
    // made by the client.
    _server.Get("/as/.*", [](const httplib::Request& request, httplib::Response& response) {
      response.set_content(request.target, "text/plain");
    });
    _server.Get("/near", [](const httplib::Request&, httplib::Response& response) { response.set_redirect("/echo"); });
    // Answers only when the server is being destroyed, so the request stays open for as long as a
    // test needs it.
    _server.Get("/slow", [this](const httplib::Request&, httplib::Response& response) {
      while (!_isStopping) std::this_thread::sleep_for(std::chrono::milliseconds(5));
      response.status = 204;
    });
    // Announces 1000 bytes but breaks off after 4, so the client receives a valid header and an
    // incomplete body.
    _server.Get("/cut", [](const httplib::Request&, httplib::Response& response) {
      response.set_content_provider(1000, "text/plain", [](std::size_t, std::size_t, httplib::DataSink& sink) {
        sink.write("part", 4);
        return false;
      });
    });
    // Binding calls the option function with the new socket, which gives access to its descriptor.
    // The listen() call below needs it, and must come after binding.
    int listeningSocket = 0;
    _server.set_socket_options([&](int socket) { listeningSocket = socket; });
    Port = _server.bind_to_any_port("127.0.0.1");
    listen(listeningSocket, 256);  // by default, the server queues only five connections, and may drop others
    _thread = std::thread([this] { _server.listen_after_bind(); });
    while (!_server.is_running()) std::this_thread::yield();
  }
  ~Server() {
    // Must come first: the handlers of /slow loop until this is set, and the listening thread
    // cannot end while the pool still runs them.
    _isStopping = true;
    _server.stop();
    _thread.join();
  }
  std::string Url(const std::string& path) const { return "http://127.0.0.1:" + std::to_string(Port) + path; }
  int Port = 0;

 private:
  httplib::Server _server;
  std::thread _thread;
  std::atomic<bool> _isStopping{false};
};

// Also checks that URLs are sent unchanged, and that error texts do not contain them.
TEST(Http, DropsCredentialsOnRedirectToOtherHost) {
  const Server server;
  const auto getResponseBody = [&](const std::string& path) {
    const auto call = SendHttp(
        {.Url = server.Url(path), .Headers = {{"Authorization", "bearer x"}, {"Secret", "s"}, {"Accept", "a/b"}}});
    WaitUntilDone(call);
    return call->Response().Body;
  };
  EXPECT_EQ(getResponseBody("/echo"), "bearer x|s|a/b");
  EXPECT_EQ(getResponseBody("/near"), "bearer x|s|a/b");
  // The redirect to another host drops Secret as well as Authorization, though nothing marks it as
  // a credential; the harmless Accept remains. The redirect of /near stays on the same host and
  // keeps all three.
  EXPECT_EQ(getResponseBody("/away"), "||a/b");
  // A client that tidies up URLs would send /as/is instead, or change the percent codes.
  EXPECT_EQ(getResponseBody("/as/it/../is%2F?a=%C3%A4"), "/as/it/../is%2F?a=%C3%A4");
  // Only the blanks are encoded; the plus sign and the question mark keep their meaning.
  EXPECT_EQ(getResponseBody("/as/a b+c?d=e f"), "/as/a%20b+c?d=e%20f");
  // Inserted values are encoded, slashes and ampersands included, so "../ä" cannot add a path
  // segment, nor "a&b" a second parameter.
  EXPECT_EQ(FillUrlTemplate("/{who}/x?q={what}", {{"what", "a&b"}, {"who", "../ä"}}), "/..%2F%C3%A4/x?q=a%26b");
  EXPECT_THROW(FillUrlTemplate("/{who}", {}), std::invalid_argument);

  // The upload to /away has to be sent a second time, to the address of the redirect, with its
  // content complete.
  for (const char* path : {"/body", "/away"}) {
    const auto uploadCall = SendHttp(
        {.Method = "POST",
         .Url = server.Url(path),
         .Form = {{.Name = "file", .FileName = "a.png", .Content = std::make_shared<const std::string>("bytes")}}});
    WaitUntilDone(uploadCall);
    EXPECT_EQ(uploadCall->Response().Body, "a.png=bytes");
  }
  // Unlike the form above, a plain body is not passed on to another host: the caller receives the
  // 307 itself.
  const auto redirectedCall = SendHttp({.Method = "POST", .Url = server.Url("/away"), .Body = "a token"});
  WaitUntilDone(redirectedCall);
  EXPECT_EQ(redirectedCall->Response().Status, 307);
  // "passwd" stands in the path of the first address and in the query of the second, so the search
  // below would find either in an error text. No server is expected on port 1.
  for (const char* address : {"file:///etc/passwd", "http://127.0.0.1:1/?key=passwd", "nonsense"}) {
    const auto call = SendHttp({.Url = address});
    WaitUntilDone(call);
    EXPECT_EQ(call->Response().Status, 0) << address;
    EXPECT_TRUE(call->Response().Error.starts_with("The request failed: ")) << call->Response().Error;
    EXPECT_EQ(call->Response().Error.find("passwd"), std::string::npos);
  }
}

// Calls serve() for each connection on a thread of its own, and then closes the connection.
class SocketServer {
 public:
  explicit SocketServer(std::function<void(int clientSocket)> serve)
      : _listeningSocket(socket(AF_INET, SOCK_STREAM, 0)) {
    // The port is left at 0, so the system chooses a free one, and getsockname() reads it back for
    // Url.
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t addressSize = sizeof address;
    bind(_listeningSocket, reinterpret_cast<sockaddr*>(&address), addressSize);
    listen(_listeningSocket, 8);
    getsockname(_listeningSocket, reinterpret_cast<sockaddr*>(&address), &addressSize);
    Url = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port));
    // Starts after listen(), and connections queue up from then on, so a client may connect as
    // soon as the constructor returns.
    _thread = std::thread([this, serve = std::move(serve)] {
      std::vector<std::pair<int, std::thread>> clients;
      // The destructor shuts down the listening socket, which makes accept() fail and ends this
      // loop.
      for (int clientSocket; (clientSocket = accept(_listeningSocket, nullptr, nullptr)) >= 0;)
        clients.emplace_back(clientSocket, [serve, clientSocket] {
          serve(clientSocket);
          shutdown(clientSocket, SHUT_RDWR);
        });
      // The shutdown wakes a serve() that still waits for data, so that join() can return. Each
      // descriptor is closed only after its thread has ended; otherwise the system could give its
      // number to another connection while the thread still uses it.
      for (auto& [clientSocket, thread] : clients) {
        shutdown(clientSocket, SHUT_RDWR);
        thread.join();
        close(clientSocket);
      }
    });
  }
  ~SocketServer() {
    // Wakes the thread that waits in accept(). The descriptor stays open until the thread has
    // ended, for the same reason as with the clients.
    shutdown(_listeningSocket, SHUT_RDWR);
    _thread.join();
    close(_listeningSocket);
  }
  std::string Url;

 private:
  const int _listeningSocket;
  std::thread _thread;
};

// Waits for data and returns false if the client closes the connection instead. The content is
// dropped, since the callers only need to know that a request came.
bool ReadRequest(int clientSocket) {
  std::array<char, 4096> request;
  return recv(clientSocket, request.data(), request.size(), 0) > 0;
}
void SendResponse(int clientSocket, std::string_view response) {
  // Without MSG_NOSIGNAL, writing to a connection that the client has already closed would end the
  // whole test process with SIGPIPE.
  send(clientSocket, response.data(), response.size(), MSG_NOSIGNAL);
}
constexpr const char* EMPTY_RESPONSE = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n";

TEST(Http, RejectsIncompleteAndTooLongResponses) {
  // The first five responses break off at successive points: before the status line, inside it,
  // after it, inside a header and inside the body. The last one has no Content-Length, so its
  // excess length shows only while the body arrives.
  const struct {
    const char* Response;
    HttpOutcome ExpectedOutcome;
  } cases[] = {{"", HttpOutcome::ConnectionFailed},
               {"HTTP/1.1 20", HttpOutcome::ConnectionFailed},
               {"HTTP/1.1 204 No Content\r\n", HttpOutcome::ConnectionFailed},
               {"HTTP/1.1 200 OK\r\nContent-Type: text/pl", HttpOutcome::ConnectionFailed},
               {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\n1234", HttpOutcome::ConnectionFailed},
               {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\n12345", HttpOutcome::Answered},
               {"HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n123456", HttpOutcome::Failed}};  // more than 5 bytes
  for (const auto& [response, expectedOutcome] : cases) {
    SCOPED_TRACE(response);
    const SocketServer server([response = response](int clientSocket) {
      if (ReadRequest(clientSocket)) SendResponse(clientSocket, response);
    });
    const auto call = SendHttp({.Url = server.Url, .MaxResponseBytes = 5});
    WaitUntilDone(call);
    EXPECT_EQ(call->Response().Outcome, expectedOutcome) << call->Response().Error;
    // The status stays 0 for an incomplete response, even if its status line with 200 had arrived.
    EXPECT_EQ(call->Response().Status, expectedOutcome == HttpOutcome::Answered ? 200 : 0);
  }
  EXPECT_EQ(HttpRequest().MaxResponseBytes, 512u * 1024 * 1024);
}

TEST(Http, RetriesGetOnceAfterDisconnect) {
  // The server reads DisconnectCount requests and closes each connection without an answer. One
  // disconnect is covered by the single retry of GET, two are not, and POST is not retried here at
  // all.
  const struct {
    const char* Method;
    int DisconnectCount;
    HttpOutcome ExpectedOutcome;
  } cases[] = {{"GET", 1, HttpOutcome::Answered},
               {"GET", 2, HttpOutcome::ConnectionFailed},
               {"POST", 1, HttpOutcome::ConnectionFailed}};
  for (const auto& [method, disconnectCount, expectedOutcome] : cases) {
    // Declared before the server, whose destructor joins the threads that use it.
    std::atomic<int> remainingDisconnects = disconnectCount;
    const SocketServer server([&](int clientSocket) {
      // With a count of 1, the first request sees 1 and gets no answer, and the second sees 0 and
      // gets one. ReadRequest() stands first so that a connection without a request does not use
      // up a disconnect.
      if (ReadRequest(clientSocket) && remainingDisconnects-- <= 0) SendResponse(clientSocket, EMPTY_RESPONSE);
    });
    const auto call = SendHttp({.Method = method, .Url = server.Url});
    WaitUntilDone(call);
    EXPECT_EQ(call->Response().Outcome, expectedOutcome) << method << " " << disconnectCount;
  }
}

// Even PUT and DELETE requests count as idempotent only if IsIdempotent is set.
TEST(Http, RepeatsOnlyGetAndIdempotentRequests) {
  // A repeatable request may reuse the open connection, where it is received but not answered, and
  // is then sent again on a new one: two requests. The others must arrive only once and still be
  // answered, which a reused connection would not allow here.
  const struct {
    const char* Method;
    bool IsIdempotent;
    int ExpectedRequestCount;
  } cases[] = {{"POST", false, 1}, {"PUT", false, 1}, {"DELETE", false, 1}, {"POST", true, 2}, {"GET", false, 2}};
  for (const auto& [method, isIdempotent, expectedRequestCount] : cases) {
    SCOPED_TRACE(method);
    std::atomic<int> receivedRequestCount = 0;
    const SocketServer server([&](int clientSocket) {  // closes each connection after two requests
      if (!ReadRequest(clientSocket)) return;
      ++receivedRequestCount;
      SendResponse(clientSocket, EMPTY_RESPONSE);
      if (ReadRequest(clientSocket)) ++receivedRequestCount;
    });
    // Leaves an open connection that has used up its one answer. This request accounts for the 1
    // in the expected count below.
    WaitUntilDone(SendHttp({.Url = server.Url}));
    const auto call = SendHttp({.Method = method, .Url = server.Url, .IsIdempotent = isIdempotent});
    WaitUntilDone(call);
    EXPECT_EQ(call->Response().Outcome, HttpOutcome::Answered);
    EXPECT_EQ(receivedRequestCount, 1 + expectedRequestCount);
  }
  StopHttp();
}

// Checks only the options of the request's socket, as waiting for a timeout would take a minute.
TEST(Http, DeadConnectionEndsWithinMinute) {
  const Server server;
  const auto call = SendHttp({.Url = server.Url("/slow")});
  // Searches the descriptors of this process for the client's end of the connection, recognised by
  // the server's port as its peer. The server's own end does not match, since its peer is the
  // client's port.
  const auto findSocket = [&] {
    for (int candidateSocket = 0; candidateSocket < 1024; ++candidateSocket) {
      sockaddr_in peerAddress{};
      socklen_t addressSize = sizeof peerAddress;
      if (getpeername(candidateSocket, reinterpret_cast<sockaddr*>(&peerAddress), &addressSize) == 0 &&
          ntohs(peerAddress.sin_port) == server.Port)
        return candidateSocket;
    }
    return -1;
  };
  // Repeats the search until the client has connected, which happens on another thread.
  int connectionSocket = -1;
  while (connectionSocket < 0) connectionSocket = findSocket();
  const auto readSocketOption = [&](int level, int name) {
    int value = 0;
    socklen_t valueSize = sizeof value;
    getsockopt(connectionSocket, level, name, &value, &valueSize);
    return value;
  };
  EXPECT_EQ(readSocketOption(SOL_SOCKET, SO_KEEPALIVE), 1);
  // A silent connection is given up after the idle time plus all unanswered probes; 30 seconds and
  // three probes 10 seconds apart, for example, would just reach the limit of 60.
  EXPECT_LE(readSocketOption(IPPROTO_TCP, TCP_KEEPIDLE) +
                readSocketOption(IPPROTO_TCP, TCP_KEEPINTVL) * readSocketOption(IPPROTO_TCP, TCP_KEEPCNT),
            60);
  // This value is in milliseconds and limits how long sent data may stay unacknowledged. It is
  // checked against 0 separately, because 0 means the system's default, which would pass the upper
  // limit.
  EXPECT_GT(readSocketOption(IPPROTO_TCP, TCP_USER_TIMEOUT), 0);
  EXPECT_LE(readSocketOption(IPPROTO_TCP, TCP_USER_TIMEOUT), 60000);
  EXPECT_EQ(readSocketOption(IPPROTO_TCP, TCP_NOTSENT_LOWAT), 64 << 10);  // otherwise a slow upload seems idle
  StopHttp();
}

// Also tests the reported download progress.
TEST(Http, RedirectedRequestUsesRedirectHeaders) {
  const Server server;
  // Read only after the call is done, because the callback may add to it until then.
  std::vector<std::pair<std::uint64_t, std::uint64_t>> progressReports;
  // /near redirects to the same host, where the original headers would normally be kept. That
  // Authorization and Secret are missing below shows that RedirectHeaders replaces the whole set.
  const auto call = SendHttp(
      {.Url = server.Url("/near"),
       .Headers = {{"Authorization", "bearer x"}, {"Secret", "s"}},
       .RedirectHeaders = HttpHeaders{{"Accept", "a/b"}},
       .OnDownloadProgress = [&](auto bytes, auto totalBytes) { progressReports.emplace_back(bytes, totalBytes); }});
  WaitUntilDone(call);
  EXPECT_EQ(call->Response().Body, "||a/b");
  ASSERT_FALSE(progressReports.empty());
  EXPECT_GT(progressReports.back().first, 0u);  // counts compressed bytes, so it is not the length of the body
  EXPECT_EQ(progressReports.back().first, progressReports.back().second);
}

TEST(Http, CallsOnDoneExactlyOnce) {
  const Server server;
  constexpr int CALL_COUNT = 200;
  // Atomic, because the callbacks may run on other threads. A counter for each call shows a
  // missing callback as 0 and a repeated one as 2.
  std::array<std::atomic<int>, CALL_COUNT> onDoneCallCounts{};
  std::vector<std::shared_ptr<HttpCall>> calls;
  for (int i = 0; i < CALL_COUNT; ++i) {
    // Of every four calls, the first goes to /slow, the second to /cut, and the other two to
    // /echo.
    const char* path = i % 4 == 0 ? "/slow" : i % 4 == 1 ? "/cut" : "/echo";
    calls.push_back(
        SendHttp({.Url = server.Url(path)}, [&onDoneCallCounts, i](const HttpResponse&) { ++onDoneCallCounts[i]; }));
  }
  // A step of 8 cancels every second call to /slow; the rest of them are left for StopHttp().
  for (int i = 0; i < CALL_COUNT; i += 8) calls[i]->Cancel();
  // Calls to /slow that were not cancelled are still open, so waiting for them here would never
  // end.
  for (int i = 0; i < CALL_COUNT; ++i)
    if (i % 4 != 0) WaitUntilDone(calls[i]);
  StopHttp();  // cancels the requests to /slow
  for (int i = 0; i < CALL_COUNT; ++i) {
    EXPECT_TRUE(calls[i]->IsDone());
    EXPECT_EQ(onDoneCallCounts[i], 1);
    // The remainders 0 and 1 are /slow and /cut, which cannot deliver a complete response, so
    // their status is 0.
    EXPECT_EQ(calls[i]->Response().Status, i % 4 < 2 ? 0 : 200) << i << " " << calls[i]->Response().Error;
  }
}

TEST(Http, TimeoutsUseVirtualClock) {
  const Server server;
  const VirtualClockScope clockScope(0);
  const auto call = SendHttp({.Url = server.Url("/slow"), .TimeoutSeconds = 60});
  // The request starts at virtual time 0, so 61 seconds exceed its limit of 60. The pause limit of
  // 0 keeps running work from holding the clock back.
  clockScope.Clock->Advance(61);
  WaitUntilDone(call);
  EXPECT_EQ(call->Response().Error, "The request timed out.");
  StopHttp();
}

TEST(Http, TimesOutDuringBlockedDnsLookup) {
  const VirtualClockScope clockScope(0);
  areDnsLookupsBlocked = true;
  const auto call = SendHttp({.Url = "http://name.invalid/", .ConnectTimeoutSeconds = 20});
  while (blockedLookupCount == 0) std::this_thread::yield();
  // Moved only once the lookup is waiting, so the connection time limit of 20 seconds passes
  // during the lookup itself.
  clockScope.Clock->Advance(21);
  WaitUntilDone(call);
  EXPECT_EQ(call->Response().Outcome, HttpOutcome::ConnectionTimedOut);
  // An address in numbers needs no lookup, so this call must finish although the earlier lookup
  // still blocks its thread.
  const auto callWithoutDns = SendHttp({.Url = "http://127.0.0.1:1/"});
  WaitUntilDone(callWithoutDns);
  // Called while the lookup is still blocked, so it must not wait for it. Only afterwards is the
  // lookup released, and the loop below waits until no thread is left in it.
  StopHttp();
  areDnsLookupsBlocked = false;
  while (blockedLookupCount > 0) std::this_thread::yield();
}

TEST(Http, RejectsUntrustedCertificate) {
  const TemporaryFolder folder;
  const std::string folderPath = folder.Path.string();
  // The certificate signs itself, so the same file can later serve as the certificate authority
  // that vouches for it.
  const std::string createCertificateCommand =
      "openssl req -x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=localhost -addext subjectAltName=DNS:localhost "
      "-keyout " +
      folderPath + "/key.pem -out " + folderPath + "/cert.pem 2>/dev/null";
  ASSERT_EQ(std::system(createCertificateCommand.c_str()), 0);
  // Derived from the process number, so that test processes running side by side rarely collide:
  // process 12345 gets port 22345.
  const std::string port = std::to_string(20000 + getpid() % 10000);
  std::ofstream(folder / "hello") << "hello";
  // The server serves files from its current folder, hence the cd. It runs in the background, and
  // its process number goes to the file pid for the kill at the end.
  const std::string startServerCommand = "cd " + folderPath + " && (openssl s_server -accept " + port +
                                         " -key key.pem -cert cert.pem -WWW -quiet >/dev/null 2>&1 & echo $! > pid)";
  ASSERT_EQ(std::system(startServerCommand.c_str()), 0);
  const auto requestHelloFile = [&] {
    const auto call = SendHttp({.Url = "https://localhost:" + port + "/hello"});
    WaitUntilDone(call);
    return call->Response();
  };
  SetHttpCertificateAuthority(folderPath + "/cert.pem");
  HttpResponse trustedResponse = requestHelloFile();
  for (int attempt = 0; attempt < 100 && trustedResponse.Status == 0; ++attempt) {  // until the server listens
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    trustedResponse = requestHelloFile();
  }
  SetHttpCertificateAuthority("");
  // EXPECT instead of ASSERT, since ASSERT would leave the test before the kill below and the
  // server would keep running.
  EXPECT_EQ(trustedResponse.Status, 200) << trustedResponse.Error;
  // The same request has just succeeded with the certificate authority set, so a failure here is
  // not due to an unreachable server.
  EXPECT_EQ(requestHelloFile().Status, 0);
  EXPECT_EQ(std::system(("kill $(cat " + folderPath + "/pid)").c_str()), 0);
}

TEST(Clock, VirtualClockPausesDuringJob) {
  const VirtualClockScope clockScope(2);
  std::atomic<bool> mayJobEnd{false};
  const auto job = RunJob([&] {
    while (!mayJobEnd) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return 7;
  });
  // The running job holds the clock, so Advance() moves it by 0 seconds.
  EXPECT_EQ(clockScope.Clock->Advance(10), 0);
  mayJobEnd = true;
  // The job ends on its own thread a little later, so this repeats until the clock moves. Attempts
  // that return 0 add nothing, so the clock stands at exactly 10 afterwards.
  while (clockScope.Clock->Advance(10) == 0) {
  }
  EXPECT_EQ(job->Result(), 7);
  EXPECT_EQ(CurrentClock().MonotonicSeconds(), 10);
}

TEST(Clock, ClockPauseEndsAfterTimeLimit) {
  // Measured before the clock is created, because the time limit of the first pause counts from the clock's creation.
  const auto startTime = std::chrono::steady_clock::now();
  const VirtualClockScope clockScope(0.05);
  // Holds the pause for as long as this object lives. It is never released in this test, so only
  // the time limit can let the clock move.
  const auto clockPause = clockScope.Clock->PauseWhileBusy();
  while (clockScope.Clock->Advance(10) == 0) {
  }
  EXPECT_GE(std::chrono::steady_clock::now() - startTime, std::chrono::milliseconds(50));
}

TEST(Async, AsyncDeliversResultOrException) {
  const VirtualClockScope clockScope(2);
  // Makes the test's own thread the main thread, so IsMainThread() is true for code that
  // RunPostedActions() runs in the loop below.
  RegisterMainThread();
  SetConsoleLogEnabled(false);
  std::stop_source stopSource;
  // The token is a parameter, which the coroutine copies into its own state. The lambda captures
  // nothing, because captures belong to the lambda object and not to the coroutine.
  const auto runJobThenDelay = [](std::stop_token token) -> Async<int> {
    const auto job = RunJob([] { return 20; });
    co_await Done(job, token);
    // Checks where the coroutine continues after a job from another thread: on the main thread the
    // result becomes 20 + 1 = 21, elsewhere it stays 20.
    const int isOnMainThread = IsMainThread() ? 1 : 0;
    co_await Delay(5, token);
    co_return job->Result() + isOnMainThread;
  };
  const auto awaitBrokenCondition = []() -> Async<int> {
    co_await When{[]() -> bool { throw std::runtime_error("broken condition"); }};
    co_return 0;
  };
  const Async<int> failingJob = awaitBrokenCondition();
  const Async<int> finishedJob = runJobThenDelay({});
  const Async<int> cancelledJob = runJobThenDelay(stopSource.get_token());
  // Requested before the loop first moves the clock, so the cancelled coroutine cannot get through
  // its delay of 5 seconds.
  stopSource.request_stop();
  while (!finishedJob.IsDone() || !cancelledJob.IsDone()) {
    // Moves time in small steps and runs posted actions after each, since a coroutine starts its
    // delay only after it has resumed from the job.
    clockScope.Clock->Advance(1);
    RunPostedActions();
  }
  EXPECT_EQ(finishedJob.Result(), 21);
  EXPECT_THROW(cancelledJob.Result(), OperationCancelled);
  EXPECT_THROW(failingJob.Result(), std::runtime_error);
  SetConsoleLogEnabled(true);
}

TEST(Log, ListenersDoNotReceiveOwnEntries) {
  SetConsoleLogEnabled(false);
  std::atomic<int> receivedEntryCount{0};
  std::string exceptionText;
  // Throws a plain text, which is not a std::exception. Neither the writing threads nor the other
  // listener may be affected by it.
  auto failingSubscription = ListenToLog([](const LogEntry&) { throw "a broken listener"; });
  auto subscription = ListenToLog([&](const LogEntry& entry) {
    // Needs no lock, because the only exception is written by the test's own thread after the
    // writers have ended.
    if (entry.Kind == LogKind::Exception) exceptionText = entry.Text;
    ++receivedEntryCount;
    // If listeners received their own entries, this would call the listener again without end. As
    // it is, only the 4 * 100 lines of the writers are counted.
    WriteLog(LogKind::Info, "from the listener itself");
  });
  std::vector<std::thread> writers;
  for (int i = 0; i < 4; ++i)
    writers.emplace_back([] {
      for (int n = 0; n < 100; ++n) WriteLog(LogKind::Info, "line");
    });
  for (auto& writer : writers) writer.join();
  EXPECT_EQ(receivedEntryCount, 400);
  try {
    try {
      throw std::invalid_argument("inner");
    } catch (...) {
      // Attaches the inner exception to the outer one, so the log entry can name both causes.
      std::throw_with_nested(std::runtime_error("outer"));
    }
  } catch (...) {
    WriteException(std::current_exception());
  }
  EXPECT_NE(exceptionText.find("outer\nCaused by std::invalid_argument: inner"), std::string::npos) << exceptionText;
  // Ends the subscription, so the next line is not counted: the total is 400 lines plus the one
  // exception.
  subscription = nullptr;
  WriteLog(LogKind::Info, "nobody");
  EXPECT_EQ(receivedEntryCount, 401);
  SetConsoleLogEnabled(true);
}

// The thread sanitizer reports an error if a listener still runs when its callCount is freed.
TEST(Log, UnsubscribingWaitsForRunningListener) {
  SetConsoleLogEnabled(false);
  std::atomic<bool> shouldWriterStop{false};
  std::thread writer([&] {
    while (!shouldWriterStop) WriteLog(LogKind::Info, "line");
  });
  for (int i = 0; i < 200; ++i) {
    // Declared before the subscription and therefore destroyed after it. Ending the subscription
    // must wait for a listener that is still running, or that listener would use freed memory.
    const auto callCount = std::make_unique<std::atomic<int>>(0);
    const auto subscription = ListenToLog([&callCount = *callCount](const LogEntry&) {
      // Many increments make each call longer, so that unsubscribing often meets a listener in the
      // middle of its work.
      for (int n = 0; n < 100; ++n) ++callCount;
    });
    while (*callCount == 0) std::this_thread::yield();
  }
  shouldWriterStop = true;
  writer.join();
  SetConsoleLogEnabled(true);
}

TEST(MainThread, RunsActionsInOrderDespiteExceptions) {
  SetConsoleLogEnabled(false);
  std::vector<int> actionOrder;
  std::thread([&] {
    PostToMainThread([&] {
      actionOrder.push_back(1);
      // Posted while the actions are running, this one queues behind the second action, but still
      // runs within the same RunPostedActions().
      PostToMainThread([&] { actionOrder.push_back(3); });
      throw std::runtime_error("first");
    });
    PostToMainThread([&] { actionOrder.push_back(2); });
  }).join();
  RunPostedActions();
  EXPECT_EQ(actionOrder, (std::vector{1, 2, 3}));
  SetConsoleLogEnabled(true);
}

struct Listener : Subscriber {
  int ValueSum = 0;
  void OnEvent(int value) { ValueSum += value; }
};

TEST(Event, ListenersCanChangeDuringInvoke) {
  Event<int> event;
  Listener listener;
  // Registered twice on purpose: each registration counts, so Invoke(1) adds 1 two times.
  event.AddListener(&listener, &Listener::OnEvent);
  event.AddListener(&listener, &Listener::OnEvent);
  {
    // Destroyed before the first Invoke() while still registered, so its Subscriber base has to
    // remove the registration.
    Listener destroyedListener;
    event.AddListener(&destroyedListener, &Listener::OnEvent);
  }
  // Runs after the two calls of OnEvent, at a sum of 2. The listener added here must not be called
  // by the Invoke() in progress, or the sum would already be 102.
  Subscription subscription = event.Subscribe([&](int) {
    event.RemoveListener(&listener, &Listener::OnEvent);  // removes both registrations of this method
    event.AddListener(&listener, [&](int) { listener.ValueSum += 100; });
  });
  event.Invoke(1);
  EXPECT_EQ(listener.ValueSum, 2);
  // Without this, the second Invoke() would change the listeners again. Now only the added one
  // remains, and 2 + 100 gives 102.
  subscription = nullptr;
  event.Invoke(1);
  EXPECT_EQ(listener.ValueSum, 102);
}

TEST(Sockets, SocketReceiveTimesOut) {
  EXPECT_THROW(TcpConnection("127.0.0.1", 1, 1), std::runtime_error);
  const Server server;
  TcpConnection connection("127.0.0.1", static_cast<std::uint16_t>(server.Port), 1);
  // The server sends nothing before it has a request, so the 0.01 seconds pass and an empty result
  // comes back rather than an exception. The connection stays usable for the request below.
  EXPECT_FALSE(connection.Receive(10, 0.01));
  connection.Send("GET /echo HTTP/1.0\r\n\r\n");
  EXPECT_TRUE(connection.Receive(100, 5)->starts_with("HTTP/1."));
}

}  // namespace
}  // namespace plom
