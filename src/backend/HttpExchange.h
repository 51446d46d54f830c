// One HTTP request with all its attempts: adds the session header and the bearer token, renews a refused token once,
// retries and logs. Clients use it through RestClient, HttpCoroutineFactory or HttpTaskFactory.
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

// Thrown by routines if no response came, its status is not a success, or it cannot be used.
class RequestFailure : public AsyncFailure {
 public:
  RequestFailure(ErrorReason reason, HttpResponsePtr response, bool mayBeStored = false)
      : AsyncFailure(std::move(reason)), Response(std::move(response)), MayBeStored(mayBeStored) {}
  int Status() const { return Response ? Response->Status : 0; }

  HttpResponsePtr Response;  // null if no response came
  const bool MayBeStored;    // the server may have stored the record despite the failure: a retry could duplicate it
};

// Thrown by Async operations if no response came, or a web page instead of it.
class NoResponse : public std::runtime_error {
 public:
  NoResponse(const std::string& message, HttpOutcome outcome, bool mayBeStored = false)
      : std::runtime_error(message), Outcome(outcome), MayBeStored(mayBeStored) {}
  const HttpOutcome Outcome;
  const bool MayBeStored;  // true if the server may have stored the record all the same
};

// Returns the MayBeStored of a RequestFailure or NoResponse, and false for null and for all other exceptions.
bool MayBeStored(const std::exception_ptr& failure);
// True if a retry may help: for a RequestFailure without a response, and for a NoResponse whose connection could not be
// opened or broke.
bool IsConnectionLost(const std::exception_ptr& failure);
// 502 and 504: a gateway got no valid response from the service, which may have handled the request all the same.
bool IsGatewayError(int status);

// True for keys of services, tokens and signatures of stored files. Their values are never logged.
bool IsSecretParameter(std::string_view name);
std::string StatusText(int status);  // such as "Not Found"
bool IsSuccessStatus(int status);    // 200 to 299, or not modified

class HttpExchange : public std::enable_shared_from_this<HttpExchange> {
 public:
  // Rest: the address comes from a template with placeholders. Http: the address is complete. The two differ in which
  // statuses count as a success, and in the texts of log entries.
  enum class Dialect { Rest, Http };
  // The part of the request that is logged: no headers, no body and no keys.
  struct Summary {
    std::string Method;
    std::string Address;
    std::string Parameters;
  };

  HttpExchange(HttpRequest request, SessionPtr session);                   // Dialect::Http
  HttpExchange(HttpRequest request, SessionPtr session, Summary summary);  // Dialect::Rest

  bool IsAuthorized = false;
  bool HasSecretResponse = false;  // neither logged nor quoted in error messages
  int Retries = 0;

  // Throws RequestFailure unless the response has a success status. For authorized requests, a web page is never a
  // success.
  Routine Send();
  // Returns the response, whatever its status is. Throws NoResponse if none came, and if an authorized request got a
  // web page with a success status, as the page does not come from the service.
  Async<HttpResponsePtr> SendAsync(std::stop_token stop);

  const HttpResponsePtr& Response() const { return _response; }  // of the last attempt; null if no response came
  // Call this in a catch block if the response cannot be parsed. Throws RequestFailure if the server may have stored a
  // record. Otherwise rethrows the caught exception.
  [[noreturn]] void ThrowInvalidResponse() const;

 private:
  using Ptr = std::shared_ptr<HttpExchange>;
  static Routine SendLogged(Ptr exchange);
  static Routine SendAuthorized(Ptr exchange);
  static Routine SendWithRetries(Ptr exchange);
  static Routine SendOnce(Ptr exchange);
  static Async<HttpResponsePtr> SendLoggedAsync(Ptr exchange, std::stop_token stop);
  static Async<HttpResponsePtr> SendAuthorizedAsync(Ptr exchange, std::stop_token stop);
  static Async<HttpResponsePtr> SendOnceAsync(Ptr exchange, std::stop_token stop);

  IdentityPtr RequireIdentity() const;
  void SetIdentityHeaders(const IdentityViewModel& identity);
  void StoreRenewedIdentity(const IdentityPtr& identity);
  bool WasSentWithTokenOf(const IdentityViewModel& identity) const;
  void StoreForbiddenIdentity() const;
  void SetSessionHeader();
  void SetHeader(std::string_view name, std::string value);
  bool IsSuccess(int status) const;
  bool IsUnexpectedWebPage(const HttpResponse& response) const;
  bool ChangesNoRecords() const;
  bool MayBeStored(const HttpResponse& response) const;
  std::string DescribeFailure(const HttpResponse& response) const;
  void LogRequest(ILog& log, std::string_view message) const;
  void LogFailure(const std::exception_ptr& failure) const;

  HttpRequest _request;
  SessionPtr _session;
  Dialect _dialect;
  Summary _requestSummary;
  HttpResponsePtr _response;
};

}  // namespace plom
