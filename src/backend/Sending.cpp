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

constexpr const char* PERHAPS_STORED = "SystemMessages/may_have_been_stored";
constexpr const char* GONE = "SystemMessages/gone_from_record";
constexpr const char* SIGN_IN_ENDED = "SystemMessages/sign_in_ended";

}  // namespace

void ReportOutcome(const std::exception_ptr& failure, const char* stored, const char* refused) {
  if (!failure) return NotifyUser(NotificationType::Success, stored);
  NotifyUser(NotificationType::Error, MayBeStored(failure)       ? PERHAPS_STORED
                                      : IsRecordDeleted(failure) ? GONE
                                      : MustSignInAgain()        ? SIGN_IN_ENDED
                                                                 : refused);
}

void Sending::Send(Submission submission) {
  _newest = std::move(submission);
  _isNewestWaiting = _isFormAway = true;
  ShowSign();
  if (!_isUnderWay) BeginNewest();
}

void Sending::BeginNewest() {
  _isUnderWay = true;
  _isNewestWaiting = false;
  Task<> task(_newest.Begin());
  task.ContinueWith([this](const Task<>& ended) { Ended(ended.Exception()); });
  _routine = RunCoroutine(task, *_host);
}

void Sending::Ended(const std::exception_ptr& failure) {
  if (failure) LogManager::GetLogger<Sending>()->LogException(failure);
  _isUnderWay = false;
  if (_isNewestWaiting && !MayBeStored(failure)) return BeginNewest();
  _isNewestWaiting = false;
  HideSign();
  const Submission submission = _newest;  // what it calls may want something else
  const bool isFormAway = std::exchange(_isFormAway, false);
  if (!failure) return submission.OnStored();
  if (isFormAway) submission.ReopenForm();
  if (submission.OnStale) submission.OnStale();
}

Routine Sending::ReportOutcomeOf(Routine part, const char* stored, const char* refused) {
  const Task<> task(std::move(part));
  co_yield task.Run();
  const bool isNews = MayBeStored(task.Exception()) ? _isFormAway : !_isNewestWaiting;  // else something newer goes out
  if (isNews || !task.IsFaulted()) ReportOutcome(task.Exception(), stored, refused);
  task.Wait();
}

// ---- the loading sign ----

void Sending::ShowSign() {
  constexpr int RENEWAL_SECONDS = 20;  // it gives up by itself after a while
  const Ref<ILoaderController> loader = FindComponent<ILoaderController>();
  _sign = ShowLoaderWhileHeld(loader);
  _patience = CountForegroundSeconds(*_host, [this, loader, waitsForAnswer = _newest.WaitsForAnswer](int seconds) {
    if (waitsForAnswer) {
      if (seconds % RENEWAL_SECONDS == 0) ShowLoaderWhileHeld(loader);
    } else if (seconds == TIMEOUT_SECONDS) {
      NotifyUser(NotificationType::Error, PERHAPS_STORED);
      const auto ask = _newest.OnStale;
      GoBack();
      if (ask) ask();
    }
  });
}

void Sending::HideSign() {
  _patience = nullptr;
  _sign = nullptr;
}

void Sending::GoBack() {
  HideSign();
  _isFormAway = false;
  const auto comeBack = _newest.ReopenForm;
  comeBack();
}

Routine Sending::WithCancelButton(Routine uploading) {
  const Ref<LoaderController> loader = FindComponent<LoaderController>();
  if (loader)
    loader->OfferCancel([this, host = _host] {
      if (!host) return;
      _routine.Stop();
      _isUnderWay = false;
      GoBack();
    });
  const std::shared_ptr<void> withdrawing(nullptr, [loader](void*) {  // nobody could tell whether the rest is stored
    if (loader) loader->OfferCancel({});
  });
  co_yield uploading;
}

}  // namespace plom
