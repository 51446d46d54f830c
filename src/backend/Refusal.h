// Finds out from a failed request whether a retry may help, and whether the record still exists.
#pragma once

#include "HttpExchange.h"

namespace plom {

// Thrown by Async operations if the response has an error status.
class UnexpectedStatus : public std::runtime_error {
 public:
  UnexpectedStatus(const std::string& message, int status) : std::runtime_error(message), Status(status) {}
  const int Status;
};

// If the outcome of a change is unknown, its records are reloaded after each of these pauses. A service may store the
// change long after its gateway has timed out.
inline constexpr double RECHECK_DELAYS_SECONDS[] = {0, 15, 45};

// True for an HTML page. It comes from a gateway or from a network that requires a sign-in, not from the service.
bool IsWebPage(const HttpResponse& response);
// True if the service has refused the request, so that a retry is useless: status 4xx except 408 and 429. After other
// failures, also an invalid response or a web page from a gateway, a retry may succeed.
bool IsRefused(const std::exception_ptr& failure);
// Takes the failure of a token renewal. Returns true if the user must sign in again. For status 404 it returns false,
// as gateways send that while a service is being updated.
bool RequiresNewSignIn(const std::exception_ptr& failure);

// Thrown when a single record is loaded, but has been deleted. A record that is only missing in the results of a
// search may still exist.
class RecordDeleted : public std::runtime_error {
 public:
  RecordDeleted() : std::runtime_error("The record has been deleted.") {}
};
bool IsRecordDeleted(const std::exception_ptr& failure);
// True for status 404 and 410, also from a gateway. Only reloading the record shows whether it has been deleted.
bool IsNotFound(const std::exception_ptr& failure);
bool IsForbidden(const std::exception_ptr& failure);  // status 403
// Runs `deleting`, which deletes a record. If the server does not find the record, runs `reloading`. If that throws
// RecordDeleted, somebody else has deleted the record already, which counts as a success.
Routine RemoveIfExists(Routine deleting, Routine reloading);

}  // namespace plom
