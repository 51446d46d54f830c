#include "HttpCoroutineFactory.h"

namespace plom {
namespace {

Routine Send(std::shared_ptr<HttpExchange> exchange) {
  co_yield exchange->Send();
  co_yield exchange->Response();
}

}  // namespace

Routine HttpCoroutineFactory::CreateRestCoroutine(HttpRequest request, SessionPtr executionContext) {
  return Send(std::make_shared<HttpExchange>(std::move(request), std::move(executionContext)));
}

Routine HttpCoroutineFactory::CreateAuthorizedHttpCoroutine(HttpRequest request, SessionPtr executionContext) {
  const auto exchange = std::make_shared<HttpExchange>(std::move(request), std::move(executionContext));
  exchange->IsAuthorized = true;
  return Send(exchange);
}

Routine HttpCoroutineFactory::CreateAuthorizedHttpCoroutineWithRetry(HttpRequest request, SessionPtr executionContext) {
  const auto exchange = std::make_shared<HttpExchange>(std::move(request), std::move(executionContext));
  exchange->IsAuthorized = true;
  exchange->Retries = 1;
  return Send(exchange);
}

}  // namespace plom
