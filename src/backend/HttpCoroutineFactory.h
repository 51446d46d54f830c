// Sends a request to a whole address. Each routine throws RequestFailure unless the answer's status is 200 to 299 or
// 304.
#pragma once

#include "HttpExchange.h"

namespace plom {

struct HttpCoroutineFactory {
  static RoutineOf<HttpResponsePtr> CreateRestCoroutine(HttpRequest request, SessionPtr executionContext);
  // With the signed-in identity's token, renewed once when the server no longer takes it.
  static RoutineOf<HttpResponsePtr> CreateAuthorizedHttpCoroutine(HttpRequest request, SessionPtr executionContext);
  // The same; a failed attempt is repeated once, at once.
  static RoutineOf<HttpResponsePtr> CreateAuthorizedHttpCoroutineWithRetry(HttpRequest request,
                                                                           SessionPtr executionContext);
};

}  // namespace plom
