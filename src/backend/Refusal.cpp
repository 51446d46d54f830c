#include "Refusal.h"

namespace plom {

bool IsRefused(const std::exception_ptr& failure) {
  constexpr int REQUEST_TIMEOUT = 408, TOO_MANY_REQUESTS = 429;
  int status = 0;
  try {
    std::rethrow_exception(failure);
  } catch (const RequestFailure& request) {
    status = request.Status();
  } catch (const UnexpectedStatus& answer) {
    status = answer.Status;
  } catch (...) {
  }
  return status >= 400 && status < 500 && status != REQUEST_TIMEOUT && status != TOO_MANY_REQUESTS;
}

}  // namespace plom
