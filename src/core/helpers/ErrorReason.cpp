/*
 * Turns a captured exception into text by rethrowing it, since an exception_ptr gives no direct
 * access to the exception it holds.
 */
#include "ErrorReason.h"

namespace plom {

ErrorReason::ErrorReason(std::exception_ptr exception) : ErrorMessage(MessageOf(exception)), Exception(exception) {}

std::string MessageOf(const std::exception_ptr& exception) {
  if (!exception) return {};
  try {
    std::rethrow_exception(exception);
  } catch (const std::exception& error) {
    return error.what();
  } catch (...) {
    return "Unknown error.";
  }
}

}  // namespace plom
