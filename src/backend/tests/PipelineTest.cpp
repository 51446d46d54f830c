// Tests what all requests have in common: headers, token renewal, retries, timeouts and log entries.
#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <future>

#include "BackendRig.h"
#include "CompaniesApiClient.h"
#include "DataCollectionApiClient.h"
#include "HttpCoroutineFactory.h"
#include "HttpTaskFactory.h"
#include "IdentityApiClient.h"
#include "MediaApiClient.h"
#include "PlacemarkOperationsApi.h"
#include "RestClient.h"
#include "TagsApiClient.h"

namespace plom {
namespace {

constexpr const char* REFRESH_PATH = "/api/identity/refreshaccesstoken";
constexpr const char* NEW_IDENTITY = R"({"AccessToken":"new-token","RefreshToken":"refresh-token"})";

// Sends the same authorized request through each of four client entry points, so that a test can
// loop over them and compare the requests and the outcomes.
class PipelineTest : public BackendTest {
 protected:
  using BackendTest::BackendTest;

  // The ways to send a request. Send returns the status of the response or throws.
  enum class SendMethod { Rest, Http, HttpWithRetry, Task };
  // Rest resolves "data" against the server's address and the others get the full address, so
  // every method requests the path /data. If the server still refuses a renewed token, Task
  // returns that response with its status 401, while the other methods throw.
  int Send(SendMethod sendMethod) {
    HttpRequest request;
    request.Url = Server.Url() + "/data";
    switch (sendMethod) {
      case SendMethod::Rest: return ResultOf(RestClient(Server.Url(), Session).Send({.UrlTemplate = "data"}))->Status;
      case SendMethod::Http:
        return ResultOf(HttpCoroutineFactory::CreateAuthorizedHttpCoroutine(request, Session))->Status;
      case SendMethod::HttpWithRetry:
        return ResultOf(HttpCoroutineFactory::CreateAuthorizedHttpCoroutineWithRetry(request, Session))->Status;
      case SendMethod::Task:
        return RunUntilFinished(HttpTaskFactory::CreateAuthorizedHttpTask(request, Session)).Result()->Status;
    }
    return 0;
  }

  // Lists the requests since the last call, such as "old refresh new": a request with the old token, a token renewal,
  // and a request with the new token.
  std::string TakeRequestSummary() {
    std::vector<std::string> requestNames;
    // Taking the requests empties the server's list, so each call covers only the steps since the
    // last one. Each request, the renewal included, must carry the session id and the link token,
    // so the session has to hold "link-token".
    for (const httplib::Request& request : Server.TakeRequests()) {
      EXPECT_EQ(request.get_header_value("DranokSessionId"), Session->GetProperty<Guid>("SessionId").Text());
      EXPECT_EQ(request.get_header_value("x-shared-link-token"), "link-token");
      const std::string authorization = request.get_header_value("Authorization");
      EXPECT_LE(request.get_header_value_count("Authorization"), 1u);
      // The path decides first, so a renewal counts as "refresh" whichever token it carries. An
      // unknown Authorization value is listed unchanged and so shows up in a failed comparison.
      requestNames.push_back(request.path == REFRESH_PATH          ? "refresh"
                             : authorization == "bearer old-token" ? "old"
                             : authorization == "bearer new-token" ? "new"
                                                                   : authorization);
    }
    return Join(requestNames, " ");
  }
};

TEST_F(PipelineTest, RenewsRefusedTokenOnce) {
  const struct {
    SendMethod Type;
    const char* RequestsIfTokenAccepted;
    // The method with retry sends each token twice before it gives up: two refusals of the old
    // token lead to the renewal, and two refusals of the new one end the request, hence "old old
    // refresh new new". The others send each token once.
    const char* RequestsIfTokenRefused;
  } cases[] = {{SendMethod::Rest, "old refresh new", "old refresh new"},
               {SendMethod::Http, "old refresh new", "old refresh new"},
               {SendMethod::HttpWithRetry, "old old refresh new", "old old refresh new new"},
               {SendMethod::Task, "old refresh new", "old refresh new"}};
  for (const auto& [sendMethod, requestsIfTokenAccepted, requestsIfTokenRefused] : cases) {
    SCOPED_TRACE(static_cast<int>(sendMethod));
    for (const bool isNewTokenAccepted : {true, false}) {
      SignIn("old-token", "link-token");
      Server.SetResponse([=](const httplib::Request& request) -> FakeResponse {
        if (request.path == REFRESH_PATH) return {200, NEW_IDENTITY};
        return {isNewTokenAccepted && request.get_header_value("Authorization") == "bearer new-token" ? 200 : 401, ""};
      });
      if (isNewTokenAccepted || sendMethod == SendMethod::Task)
        EXPECT_EQ(Send(sendMethod), isNewTokenAccepted ? 200 : 401);
      else
        EXPECT_THROW(Send(sendMethod), RequestFailure);
      EXPECT_EQ(TakeRequestSummary(), isNewTokenAccepted ? requestsIfTokenAccepted : requestsIfTokenRefused);
      EXPECT_EQ(Session->GetProperty<IdentityPtr>("IdentityData")->AccessToken, "new-token");
    }
  }
}

// After a status 403 or 404, the identity is renewed, as the user's rights may have changed.
TEST_F(PipelineTest, RenewsRightsAtMostOnceAMinute) {
  for (const int status : {403, 404})
    for (const SendMethod sendMethod : {SendMethod::Rest, SendMethod::Task}) {
      const auto sendAndGetStatus = [&] {
        try {
          return Send(sendMethod);
        } catch (const RequestFailure& failure) {
          return failure.Status();
        }
      };
      for (const bool hasNewTokenAccess : {true, false}) {
        SignIn("old-token", "link-token");
        Server.SetResponse([=](const httplib::Request& request) -> FakeResponse {
          if (request.path == REFRESH_PATH) return {200, NEW_IDENTITY};
          return {hasNewTokenAccess && request.get_header_value("Authorization") == "bearer new-token" ? 200 : status,
                  ""};
        });
        // The first request after the sign-in is refused, which leads to the renewal and one
        // repetition. The second follows within the minute, so it is sent once, with the new
        // token, and a refusal is final.
        EXPECT_EQ(sendAndGetStatus(), hasNewTokenAccess ? 200 : status);
        EXPECT_EQ(TakeRequestSummary(), "old refresh new");
        EXPECT_EQ(sendAndGetStatus(), hasNewTokenAccess ? 200 : status);
        EXPECT_EQ(TakeRequestSummary(), "new");
        Rig.Wait(61, 1);
      }
      Server.SetResponse(status);  // refuses every request, even the renewal: the user stays signed in
      EXPECT_EQ(sendAndGetStatus(), status);
      // There is no new sign-in here, so the first request carries the new token from the last
      // pass. The renewal itself is refused, so the data request is not repeated.
      EXPECT_EQ(TakeRequestSummary(), "new refresh");
      IdentityPtr refusedIdentity;
      EXPECT_FALSE(Session->TryGetProperty("RefusedIdentity", refusedIdentity));
      Rig.Wait(61, 1);
    }
}

// If a gateway responds to the renewal with a web page, as during an update, the user must stay signed in. A
// refusal by the identity service ends the sign-in.
TEST_F(PipelineTest, KeepsSignInAfterGatewayError) {
  for (const SendMethod sendMethod : {SendMethod::Rest, SendMethod::Task})
    for (const bool isResponseWebPage : {true, false}) {
      SignIn("old-token", "link-token");
      Server.SetResponse([=](const httplib::Request& request) -> FakeResponse {
        if (request.path != REFRESH_PATH) return {401, ""};
        return isResponseWebPage ? FakeResponse{403, "<html>Back soon</html>", "text/html"} : FakeResponse{403, "{}"};
      });
      EXPECT_ANY_THROW(Send(sendMethod));
      EXPECT_EQ(TakeRequestSummary(), "old refresh");
      IdentityPtr refusedIdentity;
      Session->TryGetProperty("RefusedIdentity", refusedIdentity);
      // A refusal is recorded by storing the refused identity under RefusedIdentity. The pointers
      // are compared, so the record counts only for the very object that IdentityData holds now.
      EXPECT_EQ(refusedIdentity == Session->GetProperty<IdentityPtr>("IdentityData"), !isResponseWebPage);
    }
}

TEST_F(PipelineTest, KeepsTokensMissingFromRenewalResponse) {
  for (const SendMethod sendMethod : {SendMethod::Rest, SendMethod::Task}) {
    SignIn("old-token", "link-token");
    Server.SetResponse([](const httplib::Request& request) -> FakeResponse {
      if (request.path == REFRESH_PATH) return {200, R"({"AccessToken":"new-token"})"};
      return {request.get_header_value("Authorization") == "bearer new-token" ? 200 : 401, ""};
    });
    // The first call renews the token and the second finds it in the session, which gives "old
    // refresh new new". TakeRequestSummary also checks that the link token is still sent, although
    // the renewal response lacks it.
    EXPECT_EQ(Send(sendMethod), 200);
    EXPECT_EQ(Send(sendMethod), 200);
    EXPECT_EQ(TakeRequestSummary(), "old refresh new new");
  }
}

// Besides a refusal, the renewal fails if the status is 200 but the body is empty, null or without
// an access token. No pass signs in again: the next one can start with the old token only because
// the last one left the identity unchanged.
TEST_F(PipelineTest, KeepsIdentityIfRenewalFails) {
  for (const SendMethod sendMethod : {SendMethod::Rest, SendMethod::Http, SendMethod::Task})
    for (const FakeResponse& renewalResponse :
         {FakeResponse{400, "refused"}, FakeResponse{200, ""}, FakeResponse{200, "null"}, FakeResponse{200, "{}"}}) {
      Server.SetResponse([=](const httplib::Request& request) {
        return request.path == REFRESH_PATH ? renewalResponse : FakeResponse{401, ""};
      });
      EXPECT_ANY_THROW(Send(sendMethod));
      EXPECT_EQ(TakeRequestSummary(), "old refresh");
      EXPECT_EQ(Session->GetProperty<IdentityPtr>("IdentityData")->AccessToken, "old-token");
    }
}

TEST_F(PipelineTest, LateRenewalDoesNotReplaceNewSignIn) {
  // Each identity replaces the old one while a renewal is in progress. In the first three cases,
  // the user has signed out, is another one or has other companies, so the renewed token must not
  // be stored. In the last case only the tokens differ, and the renewal replaces them.
  const struct {
    IdentityViewModel NewIdentity;
    const char* ExpectedToken;
  } cases[] = {{{}, ""},  // signed out
               {{.AccessToken = "colleague", .RefreshToken = "r", .IdentityId = "b"}, "colleague"},
               {{.AccessToken = "more", .RefreshToken = "r", .CompaniesSlugs = {"acme"}}, "more"},
               {{.AccessToken = "renewed before", .RefreshToken = "r"}, "new-token"}};
  for (const SendMethod sendMethod : {SendMethod::Rest, SendMethod::Task})
    for (const auto& [newIdentity, expectedToken] : cases) {
      SignIn("old-token");
      std::atomic<bool> hasRenewalStarted = false;
      std::promise<void> identityChanged;
      Server.SetResponse([&](const httplib::Request& request) -> FakeResponse {
        if (request.path != REFRESH_PATH)
          return {request.get_header_value("Authorization") == "bearer new-token" ? 200 : 401, ""};
        // Sets the flag first and then waits for the promise, so the identity is certain to change
        // after the renewal request has been sent and before its response. A promise hands out its
        // future only once, so each pass needs a new one.
        hasRenewalStarted = true;
        identityChanged.get_future().wait();
        return {200, NEW_IDENTITY};
      });
      PostToMainThreadWhen([&] { return hasRenewalStarted.load(); },
                           [&] {
                             Session->SetProperty("IdentityData",
                                                  std::make_shared<const IdentityViewModel>(newIdentity));
                             identityChanged.set_value();
                           });
      // The data request succeeds in every case, since it is repeated with the renewed token even
      // if the session does not keep that token.
      EXPECT_EQ(Send(sendMethod), 200);
      EXPECT_EQ(Session->GetProperty<IdentityPtr>("IdentityData")->AccessToken, expectedToken);
    }
}

TEST_F(PipelineTest, SendsNothingWithoutIdentity) {
  // An identity without tokens and a null pointer both count as signed out. Each method must throw
  // before it sends anything, so the server's list is still empty at the end.
  Session->SetProperty("IdentityData", std::make_shared<const IdentityViewModel>());
  for (const SendMethod sendMethod : {SendMethod::Rest, SendMethod::Http, SendMethod::Task})
    EXPECT_THROW(Send(sendMethod), std::logic_error);
  Session->SetProperty("IdentityData", IdentityPtr());
  for (const SendMethod sendMethod : {SendMethod::Rest, SendMethod::Http, SendMethod::Task})
    EXPECT_THROW(Send(sendMethod), std::logic_error);
  EXPECT_TRUE(Server.TakeRequests().empty());
}

// RestClient rejects the statuses 202 and 304, which HttpCoroutineFactory accepts. HttpTaskFactory accepts all.
TEST_F(PipelineTest, AcceptedStatusesDependOnClientClass) {
  const struct {
    int Status;
    bool IsRestSuccess, IsHttpSuccess;
  } cases[] = {{200, true, true},  {201, true, true},   {202, false, true}, {204, true, true},
               {304, false, true}, {404, false, false}, {500, false, false}};
  for (const auto& [status, isRestSuccess, isHttpSuccess] : cases) {
    SCOPED_TRACE(status);
    Server.SetResponse(status);
    // Returns true only if the call returns the status of the response. A RequestFailure counts as
    // a rejection and must carry the same status; any other exception leaves the lambda and fails
    // the test.
    const auto succeeds = [&](SendMethod sendMethod) {
      try {
        return Send(sendMethod) == status;
      } catch (const RequestFailure& failure) {
        EXPECT_EQ(failure.Status(), status);
        return false;
      }
    };
    EXPECT_EQ(succeeds(SendMethod::Rest), isRestSuccess);
    EXPECT_EQ(succeeds(SendMethod::Http), isHttpSuccess);
    // Discards the earlier requests, so that the count below covers only the method with retry. It
    // sends the request twice if the status is rejected, such as 500, and once if it is accepted.
    Server.TakeRequests();
    EXPECT_EQ(succeeds(SendMethod::HttpWithRetry), isHttpSuccess);
    EXPECT_EQ(Server.TakeRequests().size(), isHttpSuccess ? 1u : 2u);
    EXPECT_TRUE(succeeds(SendMethod::Task));
  }
}

// Networks that require a sign-in respond to every request with a web page.
TEST_F(PipelineTest, WebPageCountsAsFailure) {
  // The status is 200, so only the content shows the failure. The line break before the doctype
  // and the charset after the content type must not hide the page from the check.
  Server.SetResponse([](const httplib::Request&) {
    return FakeResponse{200, "\n<!DOCTYPE html><title>Welcome</title>", "text/html; charset=utf-8"};
  });
  for (const SendMethod sendMethod :
       {SendMethod::Rest, SendMethod::Http, SendMethod::HttpWithRetry, SendMethod::Task}) {
    SCOPED_TRACE(static_cast<int>(sendMethod));
    EXPECT_ANY_THROW(Send(sendMethod));
  }
  // A number is not a web page, even if the content type says so.
  Server.SetResponse([](const httplib::Request&) { return FakeResponse{200, "17", "text/html"}; });
  EXPECT_EQ(Send(SendMethod::Rest), 200);
}

TEST_F(PipelineTest, InvalidPostResponseMeansUnknownOutcome) {
  const RestClient client(Server.Url(), Session);
  for (const char* response : {"{\"Id\":", "null", ""}) {
    SCOPED_TRACE(response);
    Server.SetResponse(200, response);
    // The server has answered with 200, but the body is no number. After a POST, the caller cannot
    // tell whether a record was stored; a GET stores nothing, so its failure leaves no such doubt.
    EXPECT_TRUE(MayHaveStoredRecord(Run(client.Read<double>({.Method = "POST", .UrlTemplate = "data"})).Exception()));
    EXPECT_FALSE(MayHaveStoredRecord(Run(client.Read<double>({.UrlTemplate = "data"})).Exception()));
  }
}

// Every confidential value set in this test contains the word "secret", so one search of the log
// at the end covers them all. A new value needs the same word, or the search misses it.
TEST_F(PipelineTest, KeepsSecretsOutOfLogAndErrors) {
  Server.SetResponse(400, R"({"AccessToken":"secret-answer"})");
  const IdentityApiClient identityClient(Server.Url(), Session);
  const std::string failureMessage =
      ExceptionMessageOf(identityClient.SignInDeviceCoroutine("secret-link", false, DeviceType::Android, "id", "name"));
  EXPECT_EQ(failureMessage, "Async coroutine is failed, reason: 400");
  const auto renewalOperation = identityClient.RefreshAccessTokenAsync("secret-refresh", "secret-shared", {});
  try {
    RunUntilFinished(renewalOperation).Result();
    FAIL();
  } catch (const std::runtime_error& error) {
    EXPECT_STREQ(error.what(), "Unable to refresh access token. Response: 400 Bad Request");
  }

  Server.SetResponse(500, "broken");
  SignIn("secret-token", "secret-shared");
  // Unlike input, key is a parameter of the client and not of the single request. The log shows it
  // only as the placeholder {key} in the template, not among the parameters.
  const RestClient client(Server.Url(), Session, {{"key", "secret-key"}});
  EXPECT_NE(ExceptionMessageOf(
                client.Send({.UrlTemplate = "/find?input={input}&key={key}", .Parameters = {{"input", "a b"}}})),
            "");
  HttpRequest request;
  request.Url =
      Server.Url() +
      "/find?input=x&key=secret-key&Sig=secret-signature&subscription-key=secret-too&access_token=secret-access&"
      "X-Credential=secret-credential";
  EXPECT_NE(ExceptionMessageOf(HttpCoroutineFactory::CreateAuthorizedHttpCoroutine(request, Session)), "");
  EXPECT_EQ(Server.TakeRequests().back().get_param_value("key"), "secret-key");

  EXPECT_EQ(Rig.LogCount("secret"), 0);
  // These searches also show that the requests were logged at all; without them, an empty log
  // would satisfy the check for secrets.
  EXPECT_GT(
      Rig.LogCount(
          "Message = Rest request start., Method = GET, Url = /find?input={input}&key={key}, Parameters = input=a b"),
      0);
  EXPECT_GT(Rig.LogCount("Message = Http request start., Method = Get, Url = /find, Parameters = ?input=x"), 0);
  EXPECT_GT(
      Rig.LogCount("{ Mesage = Rest request failed., HttpStatusCode = InternalServerError, ResponseContent = broken"),
      0);
}

TEST_F(PipelineTest, LogsSameFailureOnceInTenMinutes) {
  Server.SetResponse(500, "broken");
  const RestClient client(Server.Url(), Session);
  const auto sendFailingRequest = [&](double latitude) {
    EXPECT_NE(ExceptionMessageOf(
                  client.Send({.UrlTemplate = "/height?at={at}", .Parameters = {{"at", NumberText(latitude)}}})),
              "");
  };
  // The latitudes run from 45 to 45.00004, so the parameter value differs in each request. The
  // failures still count as the same one and give a single entry.
  for (int i = 0; i < 5; ++i) sendFailingRequest(45 + i * 1e-5);
  EXPECT_EQ(Rig.LogCount("Rest request failed."), 1);
  Server.SetResponse(409, "none");
  sendFailingRequest(45);
  EXPECT_EQ(Rig.LogCount("Rest request failed."), 2);
  Rig.RunFrames(1, 601);
  sendFailingRequest(45);
  EXPECT_EQ(Rig.LogCount("Rest request failed."), 3);
}

TEST_F(PipelineTest, TruncatesLongResponsesInLog) {
  // In UTF-8, ä takes two bytes, here the 4096th and the 4097th. A limit of 4096 bytes would split
  // it, so the logged text must end after the 4095 bytes before it.
  const std::string longResponse = std::string(4095, 'x') + "ä" + std::string(100000, 'y');
  Server.SetResponse(500, longResponse);
  std::string loggedText;
  const auto logListener = ListenToLog([&](const LogEntry& entry) { loggedText += entry.Text; });
  const std::string failureMessage = ExceptionMessageOf(RestClient(Server.Url(), Session).Send({}));
  EXPECT_NE(failureMessage.find(longResponse), std::string::npos);
  EXPECT_NE(loggedText.find("ResponseContent = " + std::string(4095, 'x') + ", ExceptionMessage = "),
            std::string::npos);
  // Allows three shortened copies of the response and 1000 bytes of other text, 13288 bytes in
  // all, which is far below the 104097 bytes of a single full copy.
  EXPECT_LT(loggedText.size(), 3 * 4096 + 1000u);
}

TEST_F(PipelineTest, EachConcurrentRequestFinishesOnce) {
  constexpr int REQUEST_COUNT = 200;
  Server.SetResponse([](const httplib::Request& request) -> FakeResponse {
    // The number modulo 5 selects the outcome: 0 succeeds, 1 succeeds late, 2 gets the status 503,
    // 3 gets the status 0, and 4 goes to the unreachable client. Request 7 thus throws, and
    // request 6 returns 6 after the delay.
    const int requestNumber = std::stoi(request.get_param_value("number"));
    if (requestNumber % 5 == 1) std::this_thread::sleep_for(std::chrono::milliseconds(50));
    return {requestNumber % 5 == 2 ? 503 : requestNumber % 5 == 3 ? 0 : 200, std::to_string(requestNumber)};
  });
  std::vector<int> finishCounts(REQUEST_COUNT);
  std::vector<Task<int>> requestTasks;
  const RestClient reachableClient(Server.Url(), Session);
  const RestClient unreachableClient("http://127.0.0.1:1", Session);
  for (int i = 0; i < REQUEST_COUNT; ++i) {
    const RestClient& client = i % 5 == 4 ? unreachableClient : reachableClient;
    requestTasks.emplace_back(
        client.Read<int>({.UrlTemplate = "/?number={n}", .Parameters = {{"n", std::to_string(i)}}}));
    // Attached before the coroutine starts, so that no finish goes uncounted. The index is
    // captured by value, as the loop goes on changing it.
    requestTasks.back().ContinueWith([&finishCounts, i](const Task<int>&) { ++finishCounts[i]; });
    RunCoroutine(requestTasks.back(), *RoutineHost);
  }
  ASSERT_TRUE(Rig.RunUntil([&] {
    return std::ranges::all_of(requestTasks, [](const auto& requestTask) { return requestTask.IsCompleted(); });
  }));
  // Goes on for a while after all tasks are complete, so that a second finish of a request would
  // show up in its count.
  Rig.Wait(0.4);
  for (int i = 0; i < REQUEST_COUNT; ++i) {
    EXPECT_EQ(finishCounts[i], 1);
    if (i % 5 < 2)
      EXPECT_EQ(requestTasks[i].Result(), i);
    else
      EXPECT_THROW(requestTasks[i].Result(), RequestFailure);
  }
}

// Tests of timeouts. In these tests, the virtual clock continues while a request is in progress.
class PipelineTimeTest : public PipelineTest {
 protected:
  PipelineTimeTest() : PipelineTest(0) {}
};

// Accepts connections, but sends nothing by itself.
class SilentServer {
 public:
  // The system accepts about receiveBufferBytes from the client before the test reads them.
  explicit SilentServer(int receiveBufferBytes = 1 << 20) {
    // Has to precede listen: accepted connections inherit the size, and TCP settles the scale of
    // its window when a connection is set up.
    setsockopt(_listeningSocket, SOL_SOCKET, SO_RCVBUF, &receiveBufferBytes, sizeof receiveBufferBytes);
    // The port is left at 0, so the system picks a free one, and getsockname then reads it for
    // Address.
    sockaddr_in socketAddress{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t addressSize = sizeof socketAddress;
    EXPECT_EQ(bind(_listeningSocket, reinterpret_cast<sockaddr*>(&socketAddress), addressSize), 0);
    EXPECT_EQ(listen(_listeningSocket, 8), 0);
    getsockname(_listeningSocket, reinterpret_cast<sockaddr*>(&socketAddress), &addressSize);
    Address = "127.0.0.1:" + std::to_string(ntohs(socketAddress.sin_port));
  }
  ~SilentServer() {
    for (const int connection : _connections) close(connection);
    close(_listeningSocket);
  }
  // Blocks until a client connects. The server object keeps ownership of the returned descriptor
  // and closes it in its destructor, so a caller must not close it.
  int AcceptConnection() { return _connections.emplace_back(accept(_listeningSocket, nullptr, nullptr)); }

  std::string Address;

 private:
  const int _listeningSocket = socket(AF_INET, SOCK_STREAM, 0);
  std::vector<int> _connections;
};

// Waits until the network thread has handled all data transferred so far. For this purpose, sends two requests, because
// the thread finishes them only after it has handled the earlier data.
void WaitForTransfers() {
  for (int i = 0; i < 2; ++i) {
    const auto refusedRequest = SendHttp({.Url = "http://127.0.0.1:1"});
    while (!refusedRequest->IsDone()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

TEST_F(PipelineTimeTest, TimesOutWithoutResponse) {
  SilentServer silentServer;
  const std::string secureUrl = "https://" + silentServer.Address;  // the TLS handshake never finishes
  const std::string url = "http://" + silentServer.Address;
  const FeatureLayerAddress featureLayer{"acme", "north", "gis", Guid::New()};
  const auto pointGeometry = std::make_shared<PointDto>(NewPosition{45.5, -73.6, {}});
  // The rows have to be in ascending order of TimeoutSeconds, as all requests start together and
  // the loop below can only move the clock forwards.
  const struct {
    const char* Description;
    Task<> SendTask;
    double TimeoutSeconds;
    const char* ExpectedReason;
  } cases[] = {
      {"connecting", AsTask(HttpCoroutineFactory::CreateAuthorizedHttpCoroutine({.Url = secureUrl}, Session)), 20,
       "Connection Timed Out!"},
      {"waiting for the response", AsTask(HttpCoroutineFactory::CreateAuthorizedHttpCoroutine({.Url = url}, Session)),
       60, "Processing the request Timed Out!"},
      {"uploading", AsTask(MediaApiClient(url, Session).UploadFile("photo", "a photo", "TagsImage", "image/jpg")), 60,
       "The request timed out."},
      {"a new object",
       AsTask(DataCollectionApiClient(url, Session).CreatePlacemark(featureLayer, "template", {}, pointGeometry)), 60,
       "The request timed out."},
      {"a deletion", AsTask(PlacemarkOperationsApi(url, Session).DeletePlacemark(featureLayer, "id")), 60,
       "The request timed out."},
      {"searching", AsTask(CompaniesApiClient(url, Session).GetPlacemarksInRadiusDelayed("acme", "north", {})), 60,
       "The request timed out."},
      {"tags", AsTask(TagsApiClient(url, Session).GetTagsInRadius("acme", "north", {}, 50)), 60,
       "The request timed out."}};
  for (const auto& testCase : cases) RunCoroutine(testCase.SendTask, *RoutineHost);
  for (std::size_t i = 0; i < std::size(cases); ++i) {  // waits until each request has begun to send
    char firstByte = 0;
    ASSERT_EQ(recv(silentServer.AcceptConnection(), &firstByte, 1, 0), 1);
  }
  WaitForTransfers();
  double passedSeconds = 0;
  for (const auto& [description, sendTask, timeoutSeconds, expectedReason] : cases) {
    SCOPED_TRACE(description);
    if (timeoutSeconds > passedSeconds) {
      // Goes to one second before the limit, where the request must still be waiting, and then
      // past it. For the first row, this is 19 seconds, one frame and 1.5 seconds. The next row
      // continues from there to 59 seconds, and rows whose limit has already passed skip this
      // part.
      Rig.RunFrames(1, timeoutSeconds - 1 - passedSeconds);
      WaitForTransfers();
      Rig.RunFrames();
      EXPECT_FALSE(sendTask.IsCompleted());
      Rig.RunFrames(1, 1.5);
      passedSeconds = timeoutSeconds + 0.5 + TestRig::FRAME_SECONDS;
    }
    // The network thread may need real time to report the timeout, so this waits for up to 1000
    // steps of a millisecond. Frames of 0 seconds deliver the result without moving the virtual
    // clock.
    for (int i = 0; i < 1000 && !sendTask.IsCompleted(); ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      Rig.RunFrames(1, 0);
    }
    EXPECT_EQ(MessageOf(sendTask.Exception()), std::string("Async coroutine is failed, reason: ") + expectedReason);
  }
}

// A stopped routine cancels its GET request, because a useless download would slow down other requests. It does not
// cancel a request that changes records.
TEST_F(PipelineTimeTest, StoppedRoutineCancelsOnlyGetRequests) {
  SilentServer silentServer;
  for (const char* httpMethod : {"GET", "POST"}) {
    auto routineHandle = RunCoroutine(
        AsTask(
            RestClient("http://" + silentServer.Address, Session).Send({.Method = httpMethod, .UrlTemplate = "data"})),
        *RoutineHost);
    const int connection = silentServer.AcceptConnection();
    std::string request(4096, '\0');
    ASSERT_GT(recv(connection, request.data(), request.size(), 0), 0);
    routineHandle.Stop();
    Rig.RunFrames();
    WaitForTransfers();
    // On a connection closed by the client, recv returns 0. On an open one without data it returns
    // -1, but only with MSG_DONTWAIT; without this flag, it would block after the POST.
    const bool isConnectionClosed = recv(connection, request.data(), request.size(), MSG_DONTWAIT) == 0;
    EXPECT_EQ(isConnectionClosed, std::string(httpMethod) == "GET");
  }
}

// Uploads files over a slow connection. The server's receive buffer is small, because the system would otherwise accept
// half of a file at once.
TEST_F(PipelineTimeTest, LongUploadContinuesWhileDataFlows) {
  constexpr std::size_t PART_BYTES = 64 << 10;
  constexpr int PART_COUNT = 45;
  SilentServer slowServer(PART_BYTES / 2);
  const MediaApiClient mediaClient("http://" + slowServer.Address, Session);
  // The test reads 45 parts of 64 KiB from each upload, a quarter of the file, so both uploads are
  // certain to be unfinished when the loop ends.
  const std::string video(4 * PART_COUNT * PART_BYTES, 'f');
  const auto uploadByRoutine = AsTask(mediaClient.UploadFile("video", video, "ReportsVideo", "video/mp4"));
  RunCoroutine(uploadByRoutine, *RoutineHost);
  // Accepts this connection before the second upload starts, so that each descriptor belongs to a
  // known upload.
  const int routineConnection = slowServer.AcceptConnection();
  const auto uploadByAsync = mediaClient.UploadFileAsync("QuorvProcess", "video", "video.mp4", video, "video/mp4", {});
  const int asyncConnection = slowServer.AcceptConnection();
  std::string filePart(PART_BYTES, '\0');
  for (int i = 0; i < PART_COUNT; ++i) {  // the uploads take more than twenty minutes
    for (const int connection : {routineConnection, asyncConnection})
      ASSERT_EQ(recv(connection, filePart.data(), PART_BYTES, MSG_WAITALL), static_cast<ssize_t>(PART_BYTES)) << i;
    // The transfer has to be handled before the clock moves, because the idle time starts from
    // there. Each pause is then 28 seconds, while the 45 steps add up to 1260 seconds.
    WaitForTransfers();
    Rig.RunFrames(1, 28);
  }
  EXPECT_FALSE(uploadByRoutine.IsCompleted());
  EXPECT_FALSE(uploadByAsync.IsDone());
  // Repeats this, because the system may accept some more data late, which restarts the idle time.
  for (int i = 0; i < 3 && !(uploadByRoutine.IsCompleted() && uploadByAsync.IsDone()); ++i) {
    Rig.RunFrames(1, 181);
    WaitForTransfers();
    Rig.RunFrames(5, 0);
  }
  EXPECT_EQ(MessageOf(uploadByRoutine.Exception()), "Async coroutine is failed, reason: The request timed out.");
  ASSERT_TRUE(uploadByAsync.IsDone());
  EXPECT_THROW(uploadByAsync.Result(), NoResponse);
}

TEST_F(PipelineTimeTest, LongDownloadContinuesWhileDataFlows) {
  SilentServer slowServer;
  const auto companiesTask = AsTask(CompaniesApiClient("http://" + slowServer.Address, Session).GetCompanies());
  RunCoroutine(companiesTask, *RoutineHost);
  const int connection = slowServer.AcceptConnection();
  const std::string companiesJson = R"([{"Slug":"acme"}])";
  // Content-Length is 17 here, and the three parts hold 4, 4 and 9 bytes of the JSON text, so the
  // response is complete only with the last part.
  const std::string response = Format("HTTP/1.1 200 OK\r\nContent-Length: {0}\r\n\r\n", companiesJson.size());
  for (const std::string& responsePart :
       {response + companiesJson.substr(0, 4), companiesJson.substr(4, 4), companiesJson.substr(8)}) {
    // The three pauses of 50 seconds add up to 150. This exceeds the 60 seconds of silence that
    // end a plain HTTP request in TimesOutWithoutResponse, so the limit must apply to each pause
    // and not to the whole download.
    Rig.RunFrames(1, 50);
    ASSERT_EQ(send(connection, responsePart.data(), responsePart.size(), 0), static_cast<ssize_t>(responsePart.size()));
    WaitForTransfers();
  }
  for (int i = 0; i < 1000 && !companiesTask.IsCompleted(); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    Rig.RunFrames(1, 0);
  }
  EXPECT_EQ(companiesTask.Result().front()->Slug, "acme");
}

TEST_F(PipelineTest, StopTokenCancelsHttpTask) {
  std::atomic<bool> isResponseAllowed{false};
  // Holds back the response, so that the request cannot finish before it is cancelled.
  Server.SetResponse([&](const httplib::Request&) {
    while (!isResponseAllowed) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return FakeResponse();
  });
  std::stop_source stopSource;
  HttpRequest request;
  request.Url = Server.Url();
  const auto httpTask = HttpTaskFactory::CreateAuthorizedHttpTask(request, Session, stopSource.get_token());
  stopSource.request_stop();
  EXPECT_THROW(RunUntilFinished(httpTask).Result(), OperationCancelled);
  EXPECT_EQ(Rig.LogCount("Http request failed."), 0);
  // Lets the handler return; it would otherwise loop forever in the server's thread.
  isResponseAllowed = true;
}

}  // namespace
}  // namespace plom
