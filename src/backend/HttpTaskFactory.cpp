/*
 * Wraps each request in an HttpExchange and returns its running operation. The flags are set
 * before SendAsync, as its coroutine reads them. That coroutine shares ownership of the exchange,
 * which therefore outlives these functions.
 */
#include "HttpTaskFactory.h"

namespace plom {

Async<HttpResponsePtr> HttpTaskFactory::CreateHttpTask(HttpRequest request, SessionPtr executionContext,
                                                       std::stop_token stop, bool hasSecretResponse) {
  const auto exchange = std::make_shared<HttpExchange>(std::move(request), std::move(executionContext));
  exchange->HasSecretResponse = hasSecretResponse;
  return exchange->SendAsync(std::move(stop));
}

Async<HttpResponsePtr> HttpTaskFactory::CreateAuthorizedHttpTask(HttpRequest request, SessionPtr executionContext,
                                                                 std::stop_token stop) {
  const auto exchange = std::make_shared<HttpExchange>(std::move(request), std::move(executionContext));
  exchange->IsAuthorized = true;
  return exchange->SendAsync(std::move(stop));
}

}  // namespace plom
