// Sends one HTTP request: adds the session header and the access token, renews a refused token once, retries and logs.
// Clients use this class through RestClient, HttpCoroutineFactory or HttpTaskFactory.
#pragma once

#include <memory>
#include <stop_token>
#include <string>

#include "Async.h"
#include "AsyncDecorator.h"
#include "Http.h"
#include "IExecutionContext.h"
#include "Identity.h"

namespace plom {

using SessionPtr = std::shared_ptr<IExecutionContext>;
using HttpResponsePtr = std::shared_ptr<const HttpResponse>;

// Thrown by routines if a request gets no response, an error status or a web page instead of the service's response.
// Also thrown if the response to a change cannot be parsed.
class RequestFailure : public AsyncFailure {
 public:
  RequestFailure(ErrorReason reason, HttpResponsePtr response, bool mayHaveStoredRecord = false)
      : AsyncFailure(std::move(reason)), Response(std::move(response)), MayHaveStoredRecord(mayHaveStoredRecord) {}
  int Status() const { return Response ? Response->Status : 0; }

  HttpResponsePtr Response;        // null if no response came
  const bool MayHaveStoredRecord;  // if true, a retry could duplicate the record
};

// Thrown by Async operations if a request got no response, or a web page instead of the service's response.
class NoResponse : public std::runtime_error {
 public:
  NoResponse(const std::string& message, HttpOutcome outcome, bool mayHaveStoredRecord = false)
      : std::runtime_error(message), Outcome(outcome), MayHaveStoredRecord(mayHaveStoredRecord) {}
  const HttpOutcome Outcome;
  const bool MayHaveStoredRecord;  // true if the server may have stored the record despite the failure
};

// Returns true if the server may have stored a record although the request failed. Returns false for null, and for all
// exceptions other than RequestFailure and NoResponse.
bool MayHaveStoredRecord(const std::exception_ptr& failure);
// Returns true if the request failed without a response, so that a retry may succeed. For a NoResponse, returns true
// only if the connection broke or could not be opened.
bool IsConnectionLost(const std::exception_ptr& failure);
// True for 502 and 504: a gateway got no valid response from the service, but the service may have handled the request.
bool IsGatewayError(int status);

// True for parameters with values that must not be logged, such as API keys, tokens and signatures.
bool IsSecretParameter(std::string_view name);
std::string StatusText(int status);  // such as "Not Found"
bool IsSuccessStatus(int status);    // 200 to 299, and 304 (not modified)

class HttpExchange : public std::enable_shared_from_this<HttpExchange> {
 public:
  // A Rest request is created from an address template, an Http request has a complete URL. The types differ in the
  // statuses that count as a success, and in the texts of their log entries.
  enum class RequestType { Rest, Http };
  // The part of the request that is logged, without headers, body and secret parameters.
  struct RequestSummary {
    std::string Method;
    std::string Address;
    std::string Parameters;
  };

  HttpExchange(HttpRequest request, SessionPtr sessionProperties);                          // RequestType::Http
  HttpExchange(HttpRequest request, SessionPtr sessionProperties, RequestSummary summary);  // RequestType::Rest

  bool IsAuthorized = false;
  bool HasSecretResponse = false;  // if true, the response is neither logged nor quoted in error messages
  int MaxRetries = 0;

  // Throws RequestFailure if no response arrives or its status is not a success. An authorized request also fails if it
  // gets a web page.
  Routine Send();
  // Returns the response, whatever its status is. Throws NoResponse if no response arrives, or if an authorized request
  // gets a web page with a success status. If a refused token cannot be renewed, throws the exception of the renewal.
  Async<HttpResponsePtr> SendAsync(std::stop_token stop);

  const HttpResponsePtr& Response() const { return _response; }  // of the last attempt; null if no response came
  // Call this in a catch block if the response cannot be parsed. Throws RequestFailure if the server may have stored a
  // record. Otherwise rethrows the caught exception.
  [[noreturn]] void ThrowInvalidResponse() const;

 private:
  using Ptr = std::shared_ptr<HttpExchange>;
  static Routine SendAndLog(Ptr exchange);
  static Routine SendAuthorized(Ptr exchange);
  static Routine SendWithRetries(Ptr exchange);
  static Routine SendOnce(Ptr exchange);
  static Async<HttpResponsePtr> SendAndLogAsync(Ptr exchange, std::stop_token stop);
  static Async<HttpResponsePtr> SendAuthorizedAsync(Ptr exchange, std::stop_token stop);
  static Async<HttpResponsePtr> SendOnceAsync(Ptr exchange, std::stop_token stop);

  IdentityPtr RequireIdentity() const;
  void SetIdentityHeaders(const IdentityViewModel& identity);
  void StoreRenewedIdentity(const IdentityPtr& identity);
  bool WasSentWithTokenOf(const IdentityViewModel& identity) const;
  void StoreForbiddenIdentity() const;
  void SetSessionIdHeader();
  void SetHeader(std::string_view name, std::string value);
  bool IsSuccessForRequestType(int status) const;
  bool IsUnexpectedWebPage(const HttpResponse& response) const;
  bool ChangesNoRecords() const;
  bool MayHaveStoredRecord(const HttpResponse& response) const;
  std::string DescribeFailure(const HttpResponse& response) const;
  void LogRequest(ILog& log, std::string_view message) const;
  void LogFailure(const std::exception_ptr& failure) const;

  HttpRequest _request;
  SessionPtr _sessionProperties;
  RequestType _requestType;
  RequestSummary _requestSummary;
  HttpResponsePtr _response;
};

}  // namespace plom
