// Sends a request to a whole address. Each routine yields the answer (HttpResponsePtr) as its last value and throws
// RequestFailure unless its status is 200 to 299 or 304.
#pragma once

#include "HttpExchange.h"

namespace plom {

struct HttpCoroutineFactory {
  static Routine CreateRestCoroutine(HttpRequest request, SessionPtr executionContext);
  // With the signed-in identity's token, renewed once when the server no longer takes it.
  static Routine CreateAuthorizedHttpCoroutine(HttpRequest request, SessionPtr executionContext);
  // The same; a failed attempt is repeated once, at once.
  static Routine CreateAuthorizedHttpCoroutineWithRetry(HttpRequest request, SessionPtr executionContext);
};

}  // namespace plom
