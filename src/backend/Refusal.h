// Whether it is of use to ask a service again.
#pragma once

#include "HttpExchange.h"

namespace plom {

// A task was answered, but with no success.
class UnexpectedStatus : public std::runtime_error {
 public:
  UnexpectedStatus(const std::string& message, int status) : std::runtime_error(message), Status(status) {}
  const int Status;
};

// By the service, which will not change its mind. Whatever else fails, a damaged answer too, may go well later.
bool IsRefused(const std::exception_ptr& failure);
// Of an identity's renewal: the user has to sign in anew. Gateways answer 404 while a service is being updated.
bool EndsSignIn(const std::exception_ptr& failure);

}  // namespace plom
