/*
 * Runs the submissions of a form one after another and decides, when each one ends or times out,
 * which message and callbacks follow. Send stores the submission, StartNewestSubmission runs it,
 * and OnSubmissionFinished starts the waiting one or calls the callbacks. Three flags carry the
 * state: a submission is being sent, a newer one waits, and the form is still closed. Of these,
 * the timeout clears only the last, so the running request can still finish.
 */
#include "Sending.h"

#include "ForegroundTimeout.h"
#include "HttpExchange.h"
#include "LoaderController.h"
#include "LogManager.h"
#include "NotifyUser.h"
#include "Refusal.h"
#include "Scene.h"
#include "SignedIn.h"

namespace plom {
namespace {

constexpr const char* MAY_BE_STORED_KEY = "SystemMessages/may_have_been_stored";
constexpr const char* RECORD_DELETED_KEY = "SystemMessages/gone_from_record";
constexpr const char* SIGN_IN_ENDED_KEY = "SystemMessages/sign_in_ended";

}  // namespace

void ReportOutcome(const std::exception_ptr& failure, const char* successKey, const char* failureKey) {
  if (!failure) return NotifyUser(NotificationType::Success, successKey);
  // The first match wins: an unknown outcome comes before the state of the sign-in, which does not
  // depend on this failure.
  NotifyUser(NotificationType::Error, MayHaveStoredRecord(failure) ? MAY_BE_STORED_KEY
                                      : IsRecordDeleted(failure)   ? RECORD_DELETED_KEY
                                      : MustSignInAgain()          ? SIGN_IN_ENDED_KEY
                                                                   : failureKey);
}

void Sending::Send(Submission submission) {
  // Replaces a submission that still waits. This comes before ShowLoader, which reads
  // WaitsWithoutTimeout from the new submission.
  _newestSubmission = std::move(submission);
  _isSubmissionPending = _isFormClosed = true;
  ShowLoader();
  if (!_isSending) StartNewestSubmission();
}

void Sending::StartNewestSubmission() {
  _isSending = true;
  // Cleared before the requests start, so that a Send during the requests sets it again and
  // OnSubmissionFinished notices the newer submission.
  _isSubmissionPending = false;
  Task<> submissionTask(_newestSubmission.SendRequests());
  submissionTask.ContinueWith([this](const Task<>& finished) { OnSubmissionFinished(finished.Exception()); });
  _sendingRoutine = RunCoroutine(submissionTask, *_host);
}

void Sending::OnSubmissionFinished(const std::exception_ptr& failure) {
  if (failure) LogManager::GetLogger<Sending>()->LogException(failure);
  _isSending = false;
  if (_isSubmissionPending && !MayHaveStoredRecord(failure)) return StartNewestSubmission();
  _isSubmissionPending = false;
  HideLoader();
  const Submission submission = _newestSubmission;  // a copy, as its callbacks may call Send
  // The flag is reset before the callbacks run, because a callback that calls Send sets it again.
  const bool wasFormClosed = std::exchange(_isFormClosed, false);
  if (!failure) return submission.OnStored();
  if (wasFormClosed) submission.ReopenForm();
  if (submission.ReloadRecord) submission.ReloadRecord();
}

Routine Sending::RunAndReportOutcome(Routine routine, const char* successKey, const char* failureKey) {
  const Task<> routineTask(std::move(routine));
  co_yield routineTask.Run();
  // If the form is open, the timeout has already shown the message about an unknown outcome.
  const bool shouldReportFailure = MayHaveStoredRecord(routineTask.Exception()) ? _isFormClosed : !_isSubmissionPending;
  // A success is reported even if another submission waits. A known failure stays silent then, as
  // the newer content is sent next.
  if (shouldReportFailure || !routineTask.IsFaulted()) ReportOutcome(routineTask.Exception(), successKey, failureKey);
  // Throws the failure again, so that later steps of SendRequests do not run.
  routineTask.Wait();
}

// ---- the loader overlay ----

void Sending::ShowLoader() {
  constexpr int LOADER_REPEAT_SECONDS = 20;  // the overlay hides after some time unless it is shown again
  const Ref<ILoaderController> loader = FindComponent<ILoaderController>();
  _loaderHandle = ShowLoaderUntilReleased(loader);
  _timeoutCounter = CountForegroundSeconds(
      *_host, [this, loader, waitsWithoutTimeout = _newestSubmission.WaitsWithoutTimeout](int seconds) {
        if (waitsWithoutTimeout) {
          if (seconds % LOADER_REPEAT_SECONDS == 0) ShowLoaderUntilReleased(loader);
        } else if (seconds == TIMEOUT_SECONDS) {
          NotifyUser(NotificationType::Error, MAY_BE_STORED_KEY);
          // Copied first, because ReopenForm may call Send, which replaces _newestSubmission.
          const auto reloadRecord = _newestSubmission.ReloadRecord;
          ReturnToForm();
          if (reloadRecord) reloadRecord();
        }
      });
}

void Sending::HideLoader() {
  _timeoutCounter = nullptr;
  _loaderHandle = nullptr;
}

void Sending::ReturnToForm() {
  HideLoader();
  // Tells OnSubmissionFinished not to open the form a second time when a late failure arrives.
  _isFormClosed = false;
  const auto reopenForm = _newestSubmission.ReopenForm;
  reopenForm();
}

Routine Sending::RunWithCancelButton(Routine uploads) {
  const Ref<LoaderController> loader = FindComponent<LoaderController>();
  if (loader)
    loader->SetCancelFunction([this, host = _host] {
      if (!host) return;
      _sendingRoutine.Stop();
      // Without this, the next Send would only wait for a submission that has been stopped.
      _isSending = false;
      ReturnToForm();
    });
  // Removes the cancel button when the uploads have ended, because the next request sends the record, and cancelling
  // this request would leave its outcome unknown.
  const std::shared_ptr<void> buttonRemover(nullptr, [loader](void*) {
    // A shared_ptr runs its deleter even for a null pointer, so the button also goes if the
    // uploads fail or are stopped.
    if (loader) loader->SetCancelFunction({});
  });
  co_yield uploads;
}

}  // namespace plom
