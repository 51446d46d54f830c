// Converts an operation with callbacks for success and failure into a routine with a timeout.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "Clock.h"
#include "ErrorReason.h"
#include "LogManager.h"
#include "Routine.h"
#include "Task.h"

namespace plom {

// Thrown if the operation has failed or timed out. Contains the exception that the operation reported, if any, as a
// nested exception.
class AsyncFailure : public std::runtime_error {
 public:
  explicit AsyncFailure(ErrorReason reason)
      : std::runtime_error(Format("Async coroutine is failed, reason: {0}", reason.ErrorMessage)),
        Reason(std::move(reason)) {}
  ErrorReason Reason;
};

template <class T>
class AsyncDecorator {
 public:
  static constexpr int DEFAULT_TIMEOUT_SECONDS = 1200;

  // The operation may call its callbacks, Success and Failure, from any thread, even after the timeout.
  using Success = std::function<void(T)>;
  using Failure = std::function<void(ErrorReason)>;
  using Action = std::function<void(Success, Failure)>;

  explicit AsyncDecorator(Action action) : _action(std::move(action)) {}

  // Runs the operation. The routine yields the operation's result as its last value, or throws AsyncFailure.
  RoutineOf<T> Run(int timeoutSeconds = DEFAULT_TIMEOUT_SECONDS) const { return RunAction(_action, timeoutSeconds); }

 private:
  struct Outcome {
    std::mutex Mutex;
    std::optional<T> Result;
    std::optional<ErrorReason> FailureReason;

    void StoreResult(T result) {
      const std::lock_guard lock(Mutex);
      Result = std::move(result);
    }
    void StoreFailure(ErrorReason reason) {
      const std::lock_guard lock(Mutex);
      FailureReason = std::move(reason);
    }
  };

  [[noreturn]] static void ThrowFailure(const ErrorReason& reason) {
    if (!reason.Exception) throw AsyncFailure(reason);
    try {
      std::rethrow_exception(reason.Exception);
    } catch (...) {
      std::throw_with_nested(AsyncFailure(reason));
    }
  }

  static RoutineOf<T> RunAction(Action action, int timeoutSeconds) {
    static const LogPtr log = LogManager::GetLogger<AsyncDecorator>();
    log->LogTrace("Run start.");
    const double timeoutAt = CurrentClock().MonotonicSeconds() + timeoutSeconds;
    const auto outcome = std::make_shared<Outcome>();  // shared, because the callbacks may be called after the timeout
    action([outcome](T result) { outcome->StoreResult(std::move(result)); },
           [outcome](ErrorReason reason) { outcome->StoreFailure(std::move(reason)); });
    while (true) {
      std::optional<T> result;
      {
        const std::lock_guard lock(outcome->Mutex);
        if (outcome->FailureReason) ThrowFailure(*outcome->FailureReason);
        result = outcome->Result;
      }
      if (result) {
        log->LogTraceFormat("Run succeeded with result {0}", DescribeForLog(*result));
        co_yield std::move(*result);
        log->LogTrace("Run end.");
        co_return;
      }
      if (CurrentClock().MonotonicSeconds() > timeoutAt) outcome->StoreFailure(ErrorReason("Async action timeout."));
      co_yield NextFrame{};
    }
  }

  Action _action;
};

template <class T>
Task<T> AsTask(const AsyncDecorator<T>& decorator) {
  return AsTask(decorator.Run());
}

}  // namespace plom
