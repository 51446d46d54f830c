#include "Refusal.h"

#include "Task.h"
#include "Text.h"

namespace plom {
namespace {

// 0 without an answer.
int StatusOf(const std::exception_ptr& failure) {
  try {
    if (failure) std::rethrow_exception(failure);
  } catch (const RequestFailure& request) {
    return request.Status();
  } catch (const UnexpectedStatus& answer) {
    return answer.Status;
  } catch (...) {
  }
  return 0;
}

// The same without the pages of gateways, which tell nothing of the service behind them.
int ServicesStatusOf(const std::exception_ptr& failure) {
  try {
    if (failure) std::rethrow_exception(failure);
  } catch (const RequestFailure& request) {
    if (request.Response && IsWebPage(*request.Response)) return 0;
  } catch (...) {
  }
  return StatusOf(failure);
}

}  // namespace

bool IsWebPage(const HttpResponse& response) {
  const auto start = response.Body.find_first_not_of(" \t\r\n\xEF\xBB\xBF");
  return start != std::string::npos && response.Body[start] == '<' &&
         ToLowerInvariant(response.Header("Content-Type")).starts_with("text/html");
}

bool IsRefused(const std::exception_ptr& failure) {
  constexpr int REQUEST_TIMEOUT = 408, TOO_MANY_REQUESTS = 429;
  const int status = ServicesStatusOf(failure);
  return status >= 400 && status < 500 && status != REQUEST_TIMEOUT && status != TOO_MANY_REQUESTS;
}

bool RequiresNewSignIn(const std::exception_ptr& failure) {
  const int status = ServicesStatusOf(failure);
  return status == 400 || status == 401 || status == 403;
}

bool IsRecordDeleted(const std::exception_ptr& failure) {
  try {
    if (failure) std::rethrow_exception(failure);
  } catch (const RecordDeleted&) {
    return true;
  } catch (...) {
  }
  return false;
}

bool IsNotFound(const std::exception_ptr& failure) {
  constexpr int NOT_FOUND = 404, GONE = 410;
  const int status = StatusOf(failure);
  return status == NOT_FOUND || status == GONE;
}

bool IsForbidden(const std::exception_ptr& failure) {
  constexpr int FORBIDDEN = 403;
  return StatusOf(failure) == FORBIDDEN;
}

Routine RemoveIfExists(Routine removing, Routine reading) {
  const Task<> task(std::move(removing));
  co_yield task.Run();
  if (IsNotFound(task.Exception())) {
    const Task<> looking(std::move(reading));
    co_yield looking.Run();
    if (IsRecordDeleted(looking.Exception())) co_return;
  }
  task.Wait();
}

}  // namespace plom
