/*
 * Wraps an HttpRequest and its session in an HttpExchange and returns a routine that sends it and
 * yields the response. The three variants differ only in the options they set on the exchange
 * before it is sent.
 */
#include "HttpCoroutineFactory.h"

namespace plom {
namespace {

// The shared pointer is held by value, so the exchange lives until the routine ends. The response
// is read only after the sending has finished.
RoutineOf<HttpResponsePtr> Send(std::shared_ptr<HttpExchange> exchange) {
  co_yield exchange->Send();
  co_yield exchange->Response();
}

}  // namespace

RoutineOf<HttpResponsePtr> HttpCoroutineFactory::CreateRestCoroutine(HttpRequest request, SessionPtr executionContext) {
  return Send(std::make_shared<HttpExchange>(std::move(request), std::move(executionContext)));
}

RoutineOf<HttpResponsePtr> HttpCoroutineFactory::CreateAuthorizedHttpCoroutine(HttpRequest request,
                                                                               SessionPtr executionContext) {
  const auto exchange = std::make_shared<HttpExchange>(std::move(request), std::move(executionContext));
  exchange->IsAuthorized = true;
  return Send(exchange);
}

RoutineOf<HttpResponsePtr> HttpCoroutineFactory::CreateAuthorizedHttpCoroutineWithRetry(HttpRequest request,
                                                                                        SessionPtr executionContext) {
  const auto exchange = std::make_shared<HttpExchange>(std::move(request), std::move(executionContext));
  exchange->IsAuthorized = true;
  // Allows one retry; the other variants keep the exchange's default.
  exchange->MaxRetries = 1;
  return Send(exchange);
}

}  // namespace plom
