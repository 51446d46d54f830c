// Sends a request to a whole address as an awaitable operation. The answer comes back whatever its status: test it.
#pragma once

#include "HttpExchange.h"

namespace plom {

struct HttpTaskFactory {
  // Stopping throws OperationCancelled where the operation is awaited.
  static Async<HttpResponsePtr> CreateHttpTask(HttpRequest request, SessionPtr executionContext,
                                               std::stop_token stop = {}, bool hasSecretAnswer = false);
  // With the signed-in identity's token, renewed once when the server no longer takes it.
  static Async<HttpResponsePtr> CreateAuthorizedHttpTask(HttpRequest request, SessionPtr executionContext,
                                                         std::stop_token stop = {});
};

}  // namespace plom
