// Sends a request to a complete address. Each routine throws RequestFailure unless the response's status is 200 to 299
// or 304.
#pragma once

#include "HttpExchange.h"

namespace plom {

struct HttpCoroutineFactory {
  static RoutineOf<HttpResponsePtr> CreateRestCoroutine(HttpRequest request, SessionPtr executionContext);
  // Sends the access token of the signed-in identity. Renews it once if the server refuses it.
  static RoutineOf<HttpResponsePtr> CreateAuthorizedHttpCoroutine(HttpRequest request, SessionPtr executionContext);
  // Like CreateAuthorizedHttpCoroutine, but retries a failed request once, without a pause.
  static RoutineOf<HttpResponsePtr> CreateAuthorizedHttpCoroutineWithRetry(HttpRequest request,
                                                                           SessionPtr executionContext);
};

}  // namespace plom
