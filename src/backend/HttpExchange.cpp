/*
 * Carries a request along one of two parallel paths: Send runs as a routine and throws for a bad
 * status, while SendAsync is awaited and hands back the response. On both paths an authorized
 * request takes its token from the session's identity, and after a 401, or a 403 or 404 within the
 * rate limit, the identity is renewed and the request sent again. Exchanges share state through
 * the session properties: the identities, the time of the last rights renewal and the log
 * throttle. Each attempt changes the headers and _response, so an exchange must not run two sends
 * at once.
 */
#include "HttpExchange.h"

#include <atomic>

#include "AppSettings.h"
#include "EngineLog.h"
#include "FailureLogThrottle.h"
#include "IdentityApiClient.h"
#include "LogManager.h"
#include "Refusal.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr const char* AUTHORIZATION_HEADER = "Authorization";
constexpr const char* SHARED_LINK_TOKEN_HEADER = "x-shared-link-token";
constexpr const char* SESSION_ID_HEADER = "DranokSessionId";
constexpr const char* IDENTITY_PROPERTY = "IdentityData";
constexpr const char* REFUSED_IDENTITY_PROPERTY = "RefusedIdentity";
constexpr const char* FORBIDDEN_IDENTITY_PROPERTY = "ForbiddenIdentity";
constexpr std::size_t MAX_LOGGED_BYTES = 4096;  // of each text in a log entry
constexpr int UNAUTHORIZED_STATUS = 401;
constexpr const char* WEB_PAGE_MESSAGE = "Received a web page instead of the service's response.";

// Removes parameters that contain secrets: returns "?a=1&b=2" for "?a=1&key=secret&b=2".
std::string RemoveSecretParameters(std::string_view query) {
  // A query that is not empty still starts with its question mark, which is cut off before the
  // split and put back at the end.
  if (query.empty()) return {};
  std::vector<std::string> parameters = Split(query.substr(1), '&');
  std::erase_if(parameters, [](const std::string& parameter) {
    // Tests only the name, so "sort=key" stays although its value contains a secret word. Without
    // an equals sign, find returns npos and the whole parameter counts as the name.
    return IsSecretParameter(std::string_view(parameter).substr(0, parameter.find('=')));
  });
  return parameters.empty() ? std::string() : "?" + Join(parameters, "&");
}

// Turns "DELETE" into "Delete". The method must not be empty, as substr(1) throws
// std::out_of_range for an empty string.
std::string ToTitleCase(const std::string& method) { return method.substr(0, 1) + ToLowerInvariant(method.substr(1)); }

HttpExchange::RequestSummary SummarizeForLog(const HttpRequest& request) {
  const std::string_view url = request.Url;
  // Without a question mark, find returns npos: the address is then the whole URL and the query is
  // empty.
  const std::string_view address = url.substr(0, url.find('?'));
  return {ToTitleCase(request.Method), std::string(address), RemoveSecretParameters(url.substr(address.size()))};
}

std::string BearerTokenOf(const IdentityViewModel& identity) { return "bearer " + identity.AccessToken; }

bool HaveSameUserAndTeams(const IdentityViewModel& a, const IdentityViewModel& b) {
  // Here a is the session's current identity and b the renewed one. A current identity without a
  // refresh token never matches.
  return !a.RefreshToken.empty() && a.IdentityId == b.IdentityId && a.CompaniesSlugs == b.CompaniesSlugs &&
         a.TeamSlugsPerCompany == b.TeamSlugsPerCompany;
}

// Stores the identity in the session as "RefusedIdentity" if this failure of its token renewal means that the user must
// sign in again. Does nothing if the session has another identity by now.
void StoreRefusedIdentity(IExecutionContext& sessionProperties, const IdentityPtr& identity,
                          const std::exception_ptr& failure) {
  // Compares the pointers, not the contents. If a parallel request has already stored a renewed
  // identity for the same user, that one is not marked as refused.
  if (RequiresNewSignIn(failure) && sessionProperties.GetProperty<IdentityPtr>(IDENTITY_PROPERTY) == identity)
    sessionProperties.SetProperty(REFUSED_IDENTITY_PROPERTY, identity);
}

// True for 403, as the user may have been removed from the team, and for 404, as the team may have been deleted.
bool MayUserHaveLostAccess(int status) { return status == 403 || status == 404; }

// Returns true at most once a minute: the caller then renews the identity after a 403 or 404, as the user may have new
// rights. Without this limit, each request to a forbidden resource would cause a renewal.
bool TryBeginRightsRenewal(IExecutionContext& sessionProperties) {
  constexpr double RENEWAL_INTERVAL_SECONDS = 60;
  const double now = CurrentClock().MonotonicSeconds();
  double lastRenewalAt = 0;
  // After a renewal at 100 s, a call at 159 s returns false and a call at 160 s returns true. The
  // limit applies to the whole session, not to each resource.
  if (sessionProperties.TryGetProperty("RightsRenewedAt", lastRenewalAt) &&
      now < lastRenewalAt + RENEWAL_INTERVAL_SECONDS)
    return false;
  // Stored before the renewal starts, so that parallel requests do not start another one. A
  // renewal that fails uses up the minute too.
  sessionProperties.SetProperty("RightsRenewedAt", now);
  return true;
}

std::string PathOf(const std::string& address) {
  const auto schemeEnd = address.find("://");
  // Starts the search after the three characters of "://", as its slashes would otherwise be taken
  // for the start of the path. An address that ends with the host gives "/".
  const auto pathStart = address.find('/', schemeEnd == std::string::npos ? 0 : schemeEnd + 3);
  return pathStart == std::string::npos ? "/" : address.substr(pathStart);
}

// Cancels the HTTP call in the destructor, so that the request of a stopped routine does not slow down other requests.
struct HttpCallCanceller {
  const std::shared_ptr<HttpCall> Call;  // null for requests that change records: they must not be cancelled
  ~HttpCallCanceller() {
    // Also runs after a call has finished normally, so Cancel must leave a finished call and its
    // response intact.
    if (Call) Call->Cancel();
  }
};

// Returns the session's throttle for log entries about failures, which is created at the first call.
FailureLogThrottle& FailureLogThrottleOf(IExecutionContext& sessionProperties) {
  std::shared_ptr<FailureLogThrottle> throttle;
  if (!sessionProperties.TryGetProperty("FailureLogThrottle", throttle)) {
    throttle = std::make_shared<FailureLogThrottle>();
    sessionProperties.SetProperty("FailureLogThrottle", throttle);
  }
  // The local pointer ends here, so the reference is valid only as long as the session keeps the
  // throttle.
  return *throttle;
}

std::string DescribeMissingResponse(const HttpResponse& response) {
  switch (response.Outcome) {
    case HttpOutcome::Cancelled: return "Request Aborted!";
    case HttpOutcome::ConnectionTimedOut: return "Connection Timed Out!";
    case HttpOutcome::TimedOut: return "Processing the request Timed Out!";
    default: return response.Error;
  }
}

// Returns at most MAX_LOGGED_BYTES of the text, cut between two UTF-8 characters.
std::string_view TruncateForLog(std::string_view text) {
  if (text.size() <= MAX_LOGGED_BYTES) return text;
  // In UTF-8, every byte of a character after its first has the form 10xxxxxx. If a three-byte
  // character starts at index 4095, the byte at 4096 is such a byte, so the cut moves back to 4095
  // and the whole character is left out.
  std::size_t truncatedSize = MAX_LOGGED_BYTES;
  while (truncatedSize > 0 && (text[truncatedSize] & 0xC0) == 0x80) --truncatedSize;
  return text.substr(0, truncatedSize);
}

}  // namespace

bool IsSecretParameter(std::string_view name) {
  // The words are searched for anywhere in the name, so "apiKey" and "access_token" match, but so
  // does "design", which contains "sig". New words must be in lower case, as they are compared
  // with the lower-case name.
  const std::string lowerCaseName = ToLowerInvariant(name);
  for (const char* secretWord : {"key", "sig", "token", "secret", "credential"})
    if (lowerCaseName.find(secretWord) != std::string::npos) return true;
  return false;
}

std::string StatusText(int status) {
  static const std::map<int, const char*> STATUS_TEXTS{{200, "OK"},
                                                       {201, "Created"},
                                                       {202, "Accepted"},
                                                       {204, "No Content"},
                                                       {304, "Not Modified"},
                                                       {400, "Bad Request"},
                                                       {401, "Unauthorized"},
                                                       {403, "Forbidden"},
                                                       {404, "Not Found"},
                                                       {405, "Method Not Allowed"},
                                                       {408, "Request Timeout"},
                                                       {409, "Conflict"},
                                                       {410, "Gone"},
                                                       {413, "Payload Too Large"},
                                                       {415, "Unsupported Media Type"},
                                                       {422, "Unprocessable Entity"},
                                                       {429, "Too Many Requests"},
                                                       {500, "Internal Server Error"},
                                                       {501, "Not Implemented"},
                                                       {502, "Bad Gateway"},
                                                       {503, "Service Unavailable"},
                                                       {504, "Gateway Timeout"}};
  const auto entry = STATUS_TEXTS.find(status);
  // A status without an entry gives its number: 418 becomes "418", and 0, which LogFailure uses
  // when no response came, becomes "0".
  return entry == STATUS_TEXTS.end() ? std::to_string(status) : entry->second;
}

bool IsSuccessStatus(int status) { return (status >= 200 && status < 300) || status == 304; }

bool IsConnectionLost(const std::exception_ptr& failure) {
  try {
    // Rethrowing lets the catch clauses select by type. A null pointer must not be rethrown, so it
    // skips to the final return.
    if (failure) std::rethrow_exception(failure);
  } catch (const RequestFailure& requestFailure) {
    // Here every missing response counts, timeouts included. A web page does not count: SendOnce
    // attaches it as the response, and SendOnceAsync reports it with the outcome Failed.
    return !requestFailure.Response;
  } catch (const NoResponse& noResponse) {
    return noResponse.Outcome == HttpOutcome::ConnectionTimedOut || noResponse.Outcome == HttpOutcome::ConnectionFailed;
  } catch (...) {
  }
  return false;
}

bool IsGatewayError(int status) { return status == 502 || status == 504; }

bool MayHaveStoredRecord(const std::exception_ptr& failure) {
  try {
    if (failure) std::rethrow_exception(failure);
  } catch (const RequestFailure& requestFailure) {
    return requestFailure.MayHaveStoredRecord;
  } catch (const NoResponse& noResponse) {
    return noResponse.MayHaveStoredRecord;
  } catch (...) {
  }
  return false;
}

// The summary is made from the member _request, as the parameter has been moved from by then. This
// relies on _request being declared before _requestSummary, since members are initialized in the
// order of their declarations.
HttpExchange::HttpExchange(HttpRequest request, SessionPtr sessionProperties)
    : _request(std::move(request)),
      _sessionProperties(std::move(sessionProperties)),
      _requestType(RequestType::Http),
      _requestSummary(SummarizeForLog(_request)) {
  ThrowIfEmpty(_sessionProperties, "executionContext");
}

// The summary is logged as it is passed, so the caller must have removed secret parameters from
// it.
HttpExchange::HttpExchange(HttpRequest request, SessionPtr sessionProperties, RequestSummary summary)
    : _request(std::move(request)),
      _sessionProperties(std::move(sessionProperties)),
      _requestType(RequestType::Rest),
      _requestSummary(std::move(summary)) {}

// The exchange must be owned by a shared_ptr, otherwise shared_from_this throws. The coroutines
// are static and take that pointer by value, so the exchange stays alive while they are suspended,
// even if the caller has dropped it.
Routine HttpExchange::Send() { return SendAndLog(shared_from_this()); }
Async<HttpResponsePtr> HttpExchange::SendAsync(std::stop_token stop) {
  return SendAndLogAsync(shared_from_this(), std::move(stop));
}

Routine HttpExchange::SendAndLog(Ptr exchange) {
  const std::string requestTypeName = exchange->_requestType == RequestType::Rest ? "Rest" : "Http";
  const LogPtr log = LogManager::GetLogger("Log" + requestTypeName + "CoroutineDecorator");
  exchange->LogRequest(*log, requestTypeName + " request start.");
  std::exception_ptr failure;
  try {
    if (exchange->IsAuthorized)
      co_yield SendAuthorized(exchange);
    else
      co_yield SendWithRetries(exchange);
  } catch (...) {
    failure = std::current_exception();
    // On this path a 403 or 404 arrives as an exception, so this is the place to record the
    // forbidden identity.
    exchange->StoreForbiddenIdentity();
    exchange->LogFailure(failure);
  }
  exchange->LogRequest(*log, requestTypeName + " request end.");
  // Rethrown only now, so that the log also gets an end entry for a failed request.
  if (failure) std::rethrow_exception(failure);
}

Routine HttpExchange::SendAuthorized(Ptr exchange) {
  // Kept for the whole call, as the renewal needs the tokens of the identity that sent the
  // request, even if the session gets another one meanwhile.
  const IdentityPtr identity = exchange->RequireIdentity();
  exchange->SetIdentityHeaders(*identity);
  std::exception_ptr lostAccessFailure;
  try {
    co_yield SendWithRetries(exchange);
    co_return;
  } catch (const RequestFailure& failure) {
    // The status is tested first because TryBeginRightsRenewal uses up the minute's renewal. A 401
    // falls through with lostAccessFailure still null. The rest is rethrown, including a 403
    // within the same minute and a missing response, which has status 0. The renewal itself must
    // wait until after the handler, as a coroutine cannot suspend inside one.
    if (MayUserHaveLostAccess(failure.Status()) && TryBeginRightsRenewal(*exchange->_sessionProperties))
      lostAccessFailure = std::current_exception();
    else if (failure.Status() != UNAUTHORIZED_STATUS)
      throw;
  }

  const IdentityApiClient identityClient(AppSettings::Instance().IdentityServerUrl, exchange->_sessionProperties);
  const auto renewalTask = AsTask(identityClient.RefreshAccessToken(identity->RefreshToken, identity->SharedLinkToken));
  co_yield renewalTask.Run();
  // After a 403 or 404 the renewal was only an attempt to get new rights, so the caller gets the
  // original failure. Only a failed renewal after a 401 can mark the identity as refused.
  if (renewalTask.IsFaulted() && lostAccessFailure) std::rethrow_exception(lostAccessFailure);
  if (renewalTask.IsFaulted()) StoreRefusedIdentity(*exchange->_sessionProperties, identity, renewalTask.Exception());
  exchange->StoreRenewedIdentity(renewalTask.Result());
  // Starts with the full number of retries again: with MaxRetries 1, a token that is refused each
  // time leads to four sends. A second 401 is not followed by another renewal.
  co_yield SendWithRetries(exchange);
}

Routine HttpExchange::SendWithRetries(Ptr exchange) {
  // With MaxRetries 1, the first failure leaves one retry and the second is rethrown. MaxRetries
  // must not be negative, as the loop gives up only at exactly 0. Neither the status nor
  // MayHaveStoredRecord is checked, so set it only for requests that may be repeated.
  for (int retriesLeft = exchange->MaxRetries;; --retriesLeft) {
    try {
      co_yield SendOnce(exchange);
      co_return;
    } catch (const RequestFailure&) {
      if (retriesLeft == 0) throw;
    }
  }
}

Routine HttpExchange::SendOnce(Ptr exchange) {
  // Forgets the response of the previous attempt, so that a failure without a response is not
  // logged with an old status and body.
  exchange->_response = nullptr;
  exchange->SetSessionIdHeader();
  const auto call = SendHttp(exchange->_request);
  // Lives in the coroutine's frame, so destroying a routine that is suspended at the co_yield
  // below cancels the call.
  const HttpCallCanceller callCanceller{exchange->ChangesNoRecords() ? call : nullptr};
  co_yield Operation(call);

  const HttpResponse& response = call->Response();
  // Shares ownership of the call instead of copying the response, which therefore stays valid
  // after this coroutine ends. Set before the throw below, since the exception,
  // StoreForbiddenIdentity and LogFailure read it.
  if (response.Outcome == HttpOutcome::Answered) exchange->_response = HttpResponsePtr(call, &response);
  if (response.Outcome != HttpOutcome::Answered || !exchange->IsSuccessForRequestType(response.Status) ||
      exchange->IsUnexpectedWebPage(response))
    throw RequestFailure(ErrorReason(exchange->DescribeFailure(response)), exchange->_response,
                         exchange->MayHaveStoredRecord(response));
}

Async<HttpResponsePtr> HttpExchange::SendAndLogAsync(Ptr exchange, std::stop_token stop) {
  const LogPtr log = LogManager::GetLogger("HttpTaskFactory");
  try {
    exchange->LogRequest(*log, "Http request start.");
    HttpResponsePtr response;
    if (exchange->IsAuthorized)
      response = co_await SendAuthorizedAsync(exchange, stop);
    else
      response = co_await SendOnceAsync(exchange, stop);
    // On this path a 403 or 404 is a normal result, not an exception, so the forbidden identity is
    // recorded here.
    exchange->StoreForbiddenIdentity();
    exchange->LogRequest(*log, "Http request end.");
    co_return response;
  } catch (const OperationCancelled&) {
    if (exchange->IsAuthorized)
      log->LogTrace("Task was cancelled");
    else
      exchange->LogFailure(std::current_exception());
    throw;
  } catch (...) {
    exchange->LogFailure(std::current_exception());
    throw;
  }
}

Async<HttpResponsePtr> HttpExchange::SendAuthorizedAsync(Ptr exchange, std::stop_token stop) {
  const IdentityPtr identity = exchange->RequireIdentity();
  exchange->SetIdentityHeaders(*identity);
  const HttpResponsePtr response = co_await SendOnceAsync(exchange, stop);
  // False for a 403 or 404 if another rights renewal began less than a minute ago. The caller then
  // gets the response unchanged.
  const bool isRightsRenewal =
      MayUserHaveLostAccess(response->Status) && TryBeginRightsRenewal(*exchange->_sessionProperties);
  if (response->Status != UNAUTHORIZED_STATUS && !isRightsRenewal) co_return response;

  const IdentityApiClient identityClient(AppSettings::Instance().IdentityServerUrl, exchange->_sessionProperties);
  try {
    const IdentityPtr renewedIdentity =
        co_await identityClient.RefreshAccessTokenAsync(identity->RefreshToken, identity->SharedLinkToken, stop);
    exchange->StoreRenewedIdentity(renewedIdentity);
  } catch (const OperationCancelled&) {
    // Without this clause, a stop during the renewal would be treated as a failed renewal, and
    // after a 403 the caller would get the old response instead of the cancellation.
    throw;
  } catch (...) {
    // The renewal was only an attempt to get new rights, so the caller still gets the 403 or 404.
    if (isRightsRenewal) co_return response;
    StoreRefusedIdentity(*exchange->_sessionProperties, identity, std::current_exception());
    throw;
  }
  co_return co_await SendOnceAsync(exchange, stop);
}

Async<HttpResponsePtr> HttpExchange::SendOnceAsync(Ptr exchange, std::stop_token stop) {
  exchange->_response = nullptr;
  exchange->SetSessionIdHeader();
  const auto call = SendHttp(exchange->_request);
  // If a stop was requested before this line, the callback runs at once in the constructor. Unlike
  // SendOnce, this also cancels requests that change records.
  const std::stop_callback cancelOnStop(stop, [call] { call->Cancel(); });
  co_await Done(call);

  const HttpResponse& response = call->Response();
  // Tested first, so that a stop reaches callers as OperationCancelled and not as NoResponse.
  if (response.Outcome == HttpOutcome::Cancelled) throw OperationCancelled();
  const bool mayHaveStoredRecord = exchange->MayHaveStoredRecord(response);
  if (response.Outcome == HttpOutcome::Failed || response.Outcome == HttpOutcome::ConnectionFailed)
    throw NoResponse("Request Finished with Error! " + response.Error, response.Outcome, mayHaveStoredRecord);
  if (response.Outcome != HttpOutcome::Answered)
    throw NoResponse(DescribeMissingResponse(response), response.Outcome, mayHaveStoredRecord);
  exchange->_response = HttpResponsePtr(call, &response);
  if (exchange->IsUnexpectedWebPage(response)) throw NoResponse(WEB_PAGE_MESSAGE, HttpOutcome::Failed);
  co_return exchange->_response;
}

IdentityPtr HttpExchange::RequireIdentity() const {
  const auto identity = _sessionProperties->GetProperty<IdentityPtr>(IDENTITY_PROPERTY);
  if (!identity)
    throw std::logic_error(_requestType == RequestType::Rest
                               ? "User should be authenticated in ourder to make authorized request."
                               : "User should be authenticated in order to make authorized request.");
  // Without a refresh token, a refused access token could not be renewed, so the request is not
  // even sent.
  if (identity->RefreshToken.empty()) throw std::logic_error("Authenticated user doesn't have refresh token.");
  return identity;
}

void HttpExchange::SetIdentityHeaders(const IdentityViewModel& identity) {
  SetHeader(AUTHORIZATION_HEADER, BearerTokenOf(identity));
  if (!identity.SharedLinkToken.empty()) SetHeader(SHARED_LINK_TOKEN_HEADER, identity.SharedLinkToken);
}

// Uses the renewed token for the next attempt. Stores the renewed identity in the session, unless the user has signed
// out meanwhile, or the session has got an identity with another user, other companies or other teams.
void HttpExchange::StoreRenewedIdentity(const IdentityPtr& identity) {
  const auto currentIdentity = _sessionProperties->GetProperty<IdentityPtr>(IDENTITY_PROPERTY);
  // Must run before the header changes, as WasSentWithTokenOf looks for the old token there. The
  // second condition covers parallel renewals: if two requests were refused with token A and the
  // first has stored B, the second finds B, which it did not send, but may replace it for the same
  // user and teams.
  if (WasSentWithTokenOf(*currentIdentity) || HaveSameUserAndTeams(*currentIdentity, *identity))
    _sessionProperties->SetProperty(IDENTITY_PROPERTY, identity);
  SetHeader(AUTHORIZATION_HEADER, BearerTokenOf(*identity));
}

bool HttpExchange::WasSentWithTokenOf(const IdentityViewModel& identity) const {
  return std::ranges::count(_request.Headers, BearerTokenOf(identity), &HttpHeaders::value_type::second) > 0;
}

// If an authorized request got the status 403 or 404, stores its identity in the session as "ForbiddenIdentity". Does
// nothing if the session has another identity by now.
void HttpExchange::StoreForbiddenIdentity() const {
  if (!IsAuthorized || !_response || !MayUserHaveLostAccess(_response->Status)) return;
  const auto currentIdentity = _sessionProperties->GetProperty<IdentityPtr>(IDENTITY_PROPERTY);
  // The headers hold the token of the last attempt, so after a renewal it is the renewed identity
  // that is stored.
  if (WasSentWithTokenOf(*currentIdentity))
    _sessionProperties->SetProperty(FORBIDDEN_IDENTITY_PROPERTY, currentIdentity);
}

void HttpExchange::SetSessionIdHeader() {
  SetHeader(SESSION_ID_HEADER, _sessionProperties->GetProperty<Guid>("SessionId").Text());
}

void HttpExchange::SetHeader(std::string_view name, std::string value) {
  // Removes earlier values first, ignoring case, so that a repeated attempt replaces the old token
  // instead of sending two.
  std::erase_if(_request.Headers, [&](const auto& header) { return EqualsIgnoreCase(header.first, name); });
  _request.Headers.emplace_back(name, std::move(value));
}

// True if an authorized request gets a web page with a success status, such as the sign-in page of a network or a
// maintenance page. Then the service has not received the request.
bool HttpExchange::IsUnexpectedWebPage(const HttpResponse& response) const {
  return IsAuthorized && IsSuccessForRequestType(response.Status) && IsWebPage(response);
}

void HttpExchange::ThrowInvalidResponse() const {
  // The response came but could not be parsed, so the server was certainly reached, and only the
  // kind of request decides: an authorized POST that is not idempotent and has no form gets a
  // RequestFailure, a GET the original exception. Outside a catch block, the bare throw would end
  // the program.
  if (!MayHaveStoredRecord({.MayHaveReachedServer = true})) throw;
  throw RequestFailure(ErrorReason(std::current_exception()), _response, true);
}

bool HttpExchange::IsSuccessForRequestType(int status) const {
  // The statuses 202 and 304 are successes for an Http request but failures for a Rest request.
  return _requestType == RequestType::Http ? IsSuccessStatus(status) : status == 200 || status == 201 || status == 204;
}

// True for GET requests, idempotent requests and uploads. An uploaded file has no effect until a record refers to it.
bool HttpExchange::ChangesNoRecords() const {
  return _request.Method == "GET" || !_request.Form.empty() || _request.IsIdempotent;
}

// True if the request may have created, changed or deleted a record although it failed. Requests without authorization,
// such as for a new token, change none.
bool HttpExchange::MayHaveStoredRecord(const HttpResponse& response) const {
  // A 502 for an authorized POST that changes records gives true even if MayHaveReachedServer is
  // false, as the gateway may have passed the request on.
  return (response.MayHaveReachedServer || IsGatewayError(response.Status)) && IsAuthorized && !ChangesNoRecords();
}

std::string HttpExchange::DescribeFailure(const HttpResponse& response) const {
  if (response.Outcome != HttpOutcome::Answered)
    return _requestType == RequestType::Rest ? response.Error : DescribeMissingResponse(response);
  if (IsUnexpectedWebPage(response)) return WEB_PAGE_MESSAGE;
  const std::string statusCode = std::to_string(response.Status);
  const std::string& body = HasSecretResponse ? statusCode : response.Body;
  // For a Rest request the message is the bare body, or just a number such as "400" if the
  // response is secret.
  if (_requestType == RequestType::Rest) return body;
  return Format("Request finished Successfully, but the server sent an error. Status Code: {0}-{1} Message: {2}",
                statusCode, StatusText(response.Status), body);
}

void HttpExchange::LogRequest(ILog& log, std::string_view message) const {
  log.LogTraceFormat("Message = {0}, Method = {1}, Url = {2}, Parameters = {3}", message, _requestSummary.Method,
                     _requestType == RequestType::Http ? PathOf(_requestSummary.Address) : _requestSummary.Address,
                     _requestSummary.Parameters);
}

void HttpExchange::LogFailure(const std::exception_ptr& failure) const {
  const bool isRestRequest = _requestType == RequestType::Rest;
  const int status = _response ? _response->Status : 0;
  // For a 404, a Rest entry has "NotFound" and an Http entry "404". Without a response they have
  // "0" and an empty text.
  const std::string statusText = isRestRequest ? Replace(StatusText(status), " ", "")
                                 : _response   ? std::to_string(status)
                                               : "";
  // The throttle's key leaves out the parameters, so requests that differ only in these and fail
  // alike count as the same failure.
  if (!FailureLogThrottleOf(*_sessionProperties)
           .ShouldLog(Join({_requestSummary.Method, _requestSummary.Address, statusText, MessageOf(failure)}, " ")))
    return;
  const std::string body = !_response ? "" : HasSecretResponse ? std::to_string(status) : _response->Body;
  // TruncateForLog returns views, so their texts must outlive the Format call: body is a variable,
  // and temporaries last until the end of the statement.
  WriteLog(LogKind::Error,
           Format("{{ Mesage = {0}, HttpStatusCode = {1}, ResponseContent = {2}, ExceptionMessage = {3}, "
                  "ExceptionDetails = {4}, {5} = {6}, Url = {7}, Parameters = {8} }}",
                  isRestRequest ? "Rest request failed." : "Http request failed.", statusText, TruncateForLog(body),
                  TruncateForLog(MessageOf(failure)), TruncateForLog(DescribeException(failure)),
                  isRestRequest ? "Method" : "MethodType", _requestSummary.Method,
                  isRestRequest ? _requestSummary.Address : _requestSummary.Address + _requestSummary.Parameters,
                  _requestSummary.Parameters));
}

}  // namespace plom
