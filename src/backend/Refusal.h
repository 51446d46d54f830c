// What a failure tells: whether it is of use to ask a service again, and whether a record is still there.
#pragma once

#include "HttpExchange.h"

namespace plom {

// A task was answered, but with no success.
class UnexpectedStatus : public std::runtime_error {
 public:
  UnexpectedStatus(const std::string& message, int status) : std::runtime_error(message), Status(status) {}
  const int Status;
};

// What may have changed on record is asked for several times: a service may store it long after its gateway has given
// up.
inline constexpr double RECHECK_DELAYS_SECONDS[] = {0, 15, 45};

// Instead of the service's answer: from a gateway, or a network that asks for a sign-in.
bool IsWebPage(const HttpResponse& response);
// By the service, which will not change its mind. Whatever else fails, a damaged answer too, may go well later.
bool IsRefused(const std::exception_ptr& failure);
// Of an identity's renewal: the user has to sign in anew. Gateways answer 404 while a service is being updated.
bool RequiresNewSignIn(const std::exception_ptr& failure);

// The service was asked for a record itself, and does not know it: somebody has removed it. What a search leaves out
// may still be there.
class RecordDeleted : public std::runtime_error {
 public:
  RecordDeleted() : std::runtime_error("It is no longer on record.") {}
};
bool IsRecordDeleted(const std::exception_ptr& failure);
// Of an address: for whatever reason, so that only the record itself tells whether it is gone.
bool IsNotFound(const std::exception_ptr& failure);
bool IsForbidden(const std::exception_ptr& failure);  // to this user, by the service
// What somebody has removed already is removed. The reading asks for the record itself, and fails as RecordDeleted.
Routine RemoveIfExists(Routine removing, Routine reading);

}  // namespace plom
