// Why a callback-style operation failed.
#pragma once

#include <exception>
#include <string>

namespace plom {

struct ErrorReason {
  ErrorReason() = default;
  explicit ErrorReason(std::string message, std::exception_ptr exception = nullptr)
      : ErrorMessage(std::move(message)), Exception(std::move(exception)) {}
  explicit ErrorReason(std::exception_ptr exception);  // takes its message

  std::string ErrorMessage;      // plain English
  std::exception_ptr Exception;  // the underlying error, or none
};

inline const std::string& ToText(const ErrorReason& reason) { return reason.ErrorMessage; }

// The message of an exception, without its type; "Unknown error." for what is no std::exception.
std::string MessageOf(const std::exception_ptr& exception);

}  // namespace plom
