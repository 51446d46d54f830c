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

constexpr const char* MAY_BE_STORED = "SystemMessages/may_have_been_stored";
constexpr const char* RECORD_DELETED = "SystemMessages/gone_from_record";
constexpr const char* SIGN_IN_ENDED = "SystemMessages/sign_in_ended";

}  // namespace

void ReportOutcome(const std::exception_ptr& failure, const char* stored, const char* refused) {
  if (!failure) return NotifyUser(NotificationType::Success, stored);
  NotifyUser(NotificationType::Error, MayBeStored(failure)       ? MAY_BE_STORED
                                      : IsRecordDeleted(failure) ? RECORD_DELETED
                                      : MustSignInAgain()        ? SIGN_IN_ENDED
                                                                 : refused);
}

void Sending::Send(Submission submission) {
  _newestSubmission = std::move(submission);
  _isNewestWaiting = _isFormClosed = true;
  ShowLoader();
  if (!_isSending) StartNewestSubmission();
}

void Sending::StartNewestSubmission() {
  _isSending = true;
  _isNewestWaiting = false;
  Task<> task(_newestSubmission.Begin());
  task.ContinueWith([this](const Task<>& finished) { OnFinished(finished.Exception()); });
  _sendingRoutine = RunCoroutine(task, *_host);
}

void Sending::OnFinished(const std::exception_ptr& failure) {
  if (failure) LogManager::GetLogger<Sending>()->LogException(failure);
  _isSending = false;
  if (_isNewestWaiting && !MayBeStored(failure)) return StartNewestSubmission();
  _isNewestWaiting = false;
  HideLoader();
  const Submission submission = _newestSubmission;  // a copy, as its callbacks may call Send
  const bool wasFormClosed = std::exchange(_isFormClosed, false);
  if (!failure) return submission.OnStored();
  if (wasFormClosed) submission.ReopenForm();
  if (submission.OnStale) submission.OnStale();
}

Routine Sending::ReportOutcomeOf(Routine part, const char* stored, const char* refused) {
  const Task<> task(std::move(part));
  co_yield task.Run();
  // Shows no failure if a newer submission will be sent, or if the user has seen the same message at the timeout.
  const bool isNewFailure = MayBeStored(task.Exception()) ? _isFormClosed : !_isNewestWaiting;
  if (isNewFailure || !task.IsFaulted()) ReportOutcome(task.Exception(), stored, refused);
  task.Wait();
}

// ---- the loader overlay ----

void Sending::ShowLoader() {
  constexpr int REPEAT_SECONDS = 20;  // the overlay hides after some time unless it is shown again
  const Ref<ILoaderController> loader = FindComponent<ILoaderController>();
  _shownLoader = ShowLoaderUntilReleased(loader);
  _timeoutCounter =
      CountForegroundSeconds(*_host, [this, loader, waitsForAnswer = _newestSubmission.WaitsForResponse](int seconds) {
        if (waitsForAnswer) {
          if (seconds % REPEAT_SECONDS == 0) ShowLoaderUntilReleased(loader);
        } else if (seconds == TIMEOUT_SECONDS) {
          NotifyUser(NotificationType::Error, MAY_BE_STORED);
          const auto onStale = _newestSubmission.OnStale;
          ReturnToForm();
          if (onStale) onStale();
        }
      });
}

void Sending::HideLoader() {
  _timeoutCounter = nullptr;
  _shownLoader = nullptr;
}

void Sending::ReturnToForm() {
  HideLoader();
  _isFormClosed = false;
  const auto reopenForm = _newestSubmission.ReopenForm;
  reopenForm();
}

Routine Sending::WithCancelButton(Routine uploading) {
  const Ref<LoaderController> loader = FindComponent<LoaderController>();
  if (loader)
    loader->OfferCancel([this, host = _host] {
      if (!host) return;
      _sendingRoutine.Stop();
      _isSending = false;
      ReturnToForm();
    });
  // Removes the cancel button after the uploads: next, the record is sent, and a cancel would leave its state unknown.
  const std::shared_ptr<void> buttonRemover(nullptr, [loader](void*) {
    if (loader) loader->OfferCancel({});
  });
  co_yield uploading;
}

}  // namespace plom
