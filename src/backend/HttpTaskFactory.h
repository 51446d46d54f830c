// Sends HTTP requests as Async operations. An operation returns the response whatever its status is, so check the
// status.
#pragma once

#include "HttpExchange.h"

namespace plom {

struct HttpTaskFactory {
  // After a stop request, awaiting the operation throws OperationCancelled.
  static Async<HttpResponsePtr> CreateHttpTask(HttpRequest request, SessionPtr executionContext,
                                               std::stop_token stop = {}, bool hasSecretResponse = false);
  // Sends the access token of the signed-in identity. If the server refuses the token, renews it once and sends the
  // request again. If a refused token cannot be renewed, awaiting the operation throws.
  static Async<HttpResponsePtr> CreateAuthorizedHttpTask(HttpRequest request, SessionPtr executionContext,
                                                         std::stop_token stop = {});
};

}  // namespace plom
