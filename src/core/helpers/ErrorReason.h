// The reason why an operation has failed, as passed to its error callback.
#pragma once

#include <exception>
#include <string>

namespace plom {

struct ErrorReason {
  ErrorReason() = default;
  explicit ErrorReason(std::string message, std::exception_ptr exception = nullptr)
      : ErrorMessage(std::move(message)), Exception(std::move(exception)) {}
  explicit ErrorReason(std::exception_ptr exception);  // uses the message of the exception

  std::string ErrorMessage;      // in English
  std::exception_ptr Exception;  // the original exception, or null
};

inline const std::string& ToText(const ErrorReason& reason) { return reason.ErrorMessage; }

// Returns the exception's message, "" for null, and "Unknown error." if the exception is no std::exception.
std::string MessageOf(const std::exception_ptr& exception);

}  // namespace plom
