// One request on its way through the pipeline, with all its attempts: session header, bearer token with one refresh,
// retries, log. The clients use RestClient, HttpCoroutineFactory or HttpTaskFactory.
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

// The server refused the request, or no answer came.
class RequestFailure : public AsyncFailure {
 public:
  RequestFailure(ErrorReason reason, HttpResponsePtr response, bool mayBeStored = false)
      : AsyncFailure(std::move(reason)), Response(std::move(response)), MayBeStored(mayBeStored) {}
  int Status() const { return Response ? Response->Status : 0; }

  HttpResponsePtr Response;  // none when no answer came
  const bool MayBeStored;    // no answer tells whether the record is stored, and another try may double it
};

// No answer came to a task.
class NoResponse : public std::runtime_error {
 public:
  NoResponse(const std::string& message, HttpOutcome end, bool mayBeStored = false)
      : std::runtime_error(message), End(end), MayBeStored(mayBeStored) {}
  const HttpOutcome End;
  const bool MayBeStored;  // as in RequestFailure
};

bool MayBeStored(const std::exception_ptr& failure);
// There was no connection, or it broke: worth another try.
bool IsConnectionLost(const std::exception_ptr& failure);
// A gateway has given up waiting. That tells no more of the service than silence does.
bool IsGatewayError(int status);

// Keys of services, tokens and signatures of stored files; never logged.
bool IsSecretParameter(std::string_view name);
std::string StatusText(int status);  // "Not Found"
bool IsSuccessStatus(int status);    // 200 to 299, or not modified

class HttpExchange : public std::enable_shared_from_this<HttpExchange> {
 public:
  // Two dialects, each with its own success statuses and log texts: calls by template, and calls to whole addresses.
  enum class Dialect { Rest, Http };
  // What the log may tell; without headers, bodies and keys.
  struct Summary {
    std::string Method;
    std::string Address;
    std::string Parameters;
  };

  HttpExchange(HttpRequest request, SessionPtr session);                   // Dialect::Http
  HttpExchange(HttpRequest request, SessionPtr session, Summary summary);  // Dialect::Rest

  bool IsAuthorized = false;
  bool HasSecretAnswer = false;  // neither log nor error messages quote it
  int Retries = 0;

  // Throws RequestFailure for any but a success status, and for a web page that came instead of the service's answer.
  Routine Send();
  // The answer whatever its status; such a page is NoResponse.
  Async<HttpResponsePtr> SendAsync(std::stop_token stop);

  const HttpResponsePtr& Response() const { return _response; }  // of the last attempt; none when no answer came
  // Instead of the exception that is being handled: the answer cannot be read, though what was sent may be stored.
  [[noreturn]] void ThrowUnreadable() const;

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
  bool IsSentBy(const IdentityViewModel& identity) const;
  void NoteForbidden() const;
  void SetSessionHeader();
  void SetHeader(std::string_view name, std::string value);
  bool IsSuccess(int status) const;
  bool IsUnseen(const HttpResponse& response) const;  // by the service
  bool LeavesNothing() const;
  bool MayBeStored(const HttpResponse& response) const;
  std::string ReasonOfFailure(const HttpResponse& response) const;
  void Trace(ILog& log, std::string_view message) const;
  void LogFailure(const std::exception_ptr& failure) const;

  HttpRequest _request;
  SessionPtr _session;
  Dialect _dialect;
  Summary _summary;
  HttpResponsePtr _response;
};

}  // namespace plom
