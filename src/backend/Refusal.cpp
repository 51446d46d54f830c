#include "Refusal.h"

#include "Task.h"
#include "Text.h"

namespace plom {
namespace {

// Returns the HTTP status of a failed request, or 0 if there was no response.
int StatusOf(const std::exception_ptr& failure) {
  try {
    if (failure) std::rethrow_exception(failure);
  } catch (const RequestFailure& request) {
    return request.Status();
  } catch (const UnexpectedStatus& response) {
    return response.Status;
  } catch (...) {
  }
  return 0;
}

// Returns the status of the service's response. Returns 0 for web pages, as they come from gateways.
int ServiceStatusOf(const std::exception_ptr& failure) {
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
  const int status = ServiceStatusOf(failure);
  return status >= 400 && status < 500 && status != REQUEST_TIMEOUT && status != TOO_MANY_REQUESTS;
}

bool RequiresNewSignIn(const std::exception_ptr& failure) {
  const int status = ServiceStatusOf(failure);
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

Routine RemoveIfExists(Routine deleting, Routine reloading) {
  const Task<> deletion(std::move(deleting));
  co_yield deletion.Run();
  if (IsNotFound(deletion.Exception())) {
    const Task<> reload(std::move(reloading));
    co_yield reload.Run();
    if (IsRecordDeleted(reload.Exception())) co_return;
  }
  deletion.Wait();
}

}  // namespace plom
