// Sends HTTP requests as coroutines. A coroutine throws RequestFailure unless the response's status is 200 to 299 or
// 304. Authorized requests also fail if the response is a web page.
#pragma once

#include "HttpExchange.h"

namespace plom {

struct HttpCoroutineFactory {
  static RoutineOf<HttpResponsePtr> CreateRestCoroutine(HttpRequest request, SessionPtr executionContext);
  // Sends the access token of the signed-in identity. If the server refuses the token, renews it once and sends the
  // request again.
  static RoutineOf<HttpResponsePtr> CreateAuthorizedHttpCoroutine(HttpRequest request, SessionPtr executionContext);
  // Like CreateAuthorizedHttpCoroutine, but retries a failed request once, without a pause.
  static RoutineOf<HttpResponsePtr> CreateAuthorizedHttpCoroutineWithRetry(HttpRequest request,
                                                                           SessionPtr executionContext);
};

}  // namespace plom
