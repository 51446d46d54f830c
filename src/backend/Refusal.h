// Functions that find out from the failure of a request whether a retry may succeed, and whether the record still
// exists.
#pragma once

#include "HttpExchange.h"

namespace plom {

// Thrown by Async operations if the response has an error status.
class UnexpectedStatus : public std::runtime_error {
 public:
  UnexpectedStatus(const std::string& message, int status) : std::runtime_error(message), Status(status) {}
  const int Status;
};

// If a change fails or gets no response, the changed records are reloaded after each of these pauses, because a service
// may store a change long after its gateway has timed out.
inline constexpr double RELOAD_PAUSES_SECONDS[] = {0, 15, 45};

// True for an HTML page. It comes from a gateway or from a network that requires a sign-in, not from the service.
bool IsWebPage(const HttpResponse& response);
// True if the service has refused the request, so that a retry is useless: status 4xx except 408 and 429. False for all
// other failures, such as an invalid response or a web page from a gateway.
bool IsRequestRefused(const std::exception_ptr& failure);
// Returns true if the user must sign in again after this failure of a token renewal. Returns false for status 404,
// because gateways send it while a service is being updated.
bool RequiresNewSignIn(const std::exception_ptr& failure);

// Thrown if the record that should be loaded has been deleted.
class RecordDeleted : public std::runtime_error {
 public:
  RecordDeleted() : std::runtime_error("The record has been deleted.") {}
};
bool IsRecordDeleted(const std::exception_ptr& failure);
// True for status 404 and 410. As a gateway may send them, too, only reloading the record shows whether it has been
// deleted.
bool HasNotFoundStatus(const std::exception_ptr& failure);
// True if the service has responded with status 403. False for a web page with this status, which a gateway sends.
bool HasForbiddenStatus(const std::exception_ptr& failure);
// Runs the routine that deletes a record. If the server does not find the record, reloads the record as a check. If the
// reload throws RecordDeleted, the record was already deleted, which counts as a success.
Routine DeleteRecordIfExists(Routine deletion, Routine reload);

}  // namespace plom
