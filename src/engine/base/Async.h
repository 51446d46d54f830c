// Awaitable operations with cancellation, for work that is no routine of a component.
//
//   Async<std::string> Upload(std::string path, std::stop_token stop) {
//     auto call = SendHttp(...);
//     co_await Done(call, stop);            // resumes on the main thread
//     co_return call->Response().Body;
//   }
#pragma once

#include <coroutine>
#include <exception>
#include <memory>
#include <optional>
#include <stdexcept>
#include <stop_token>

#include "Jobs.h"

namespace plom {

class OperationCancelled : public std::runtime_error {
 public:
  OperationCancelled() : std::runtime_error("The operation was cancelled.") {}
};

// Starts running at once, up to its first wait. It goes on when nobody keeps it; its failure is then logged.
template <class T = Nothing>
class Async;

enum class ResumeOn { MainThread, AnyThread };

}  // namespace plom
