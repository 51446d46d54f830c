// Sends what the user enters in a form to the organisation's server. The form submits the content that the record
// should have; one submission is sent at a time, behind the loader overlay. If the form submits again before the
// response comes, only the newest submission waits. It is sent after a success or a clear failure. If the outcome is
// unknown, nothing more is sent, and the form opens again with all its content.
#pragma once

#include "ILoaderController.h"
#include "Task.h"

namespace plom {

// Shows a message about a submission. The parameters are localisation keys: `stored` is shown if the failure is null,
// and `refused` otherwise. Three failures have messages of their own: an unknown outcome, a record that a colleague has
// deleted, and an ended sign-in.
void ReportOutcome(const std::exception_ptr& failure, const char* stored, const char* refused);

class Sending {
 public:
  static constexpr int TIMEOUT_SECONDS = 45;  // counted only while the application is in the foreground

  struct Submission {
    std::function<Routine()> Begin;  // starts the requests; called when it is this submission's turn
    // Called after a success, unless a newer submission waits. By then, the user may be editing the form again.
    std::function<void()> OnStored;
    // Called after a failure, a timeout or a cancel, if the form is still closed. After a failure with a known outcome,
    // a waiting submission is sent instead.
    std::function<void()> ReopenForm;
    // Called after a failure or a timeout, unless a waiting submission is sent instead. The record may have changed on
    // the server, so reload it.
    std::function<void()> OnStale;
    // If true, there is no timeout. If false, the form reopens after TIMEOUT_SECONDS; a later response still counts.
    bool WaitsForResponse = false;
  };

  explicit Sending(Component& host) : _host(&host) {}  // each form has its own

  void Send(Submission submission);
  void CancelPending() { _isNewestWaiting = false; }  // the submission that waits is not sent
  bool IsInProgress() const { return _isSending; }

  // Runs a part of Submission::Begin and shows a message about its outcome, as the function ReportOutcome does. Throws
  // what the part throws.
  Routine ReportOutcomeOf(Routine part, const char* stored, const char* refused);
  // Runs uploads. While they run, the loader overlay has a button that cancels them and leads back to the form. Only
  // for requests that change no records.
  Routine WithCancelButton(Routine uploading);

 private:
  void StartNewestSubmission();
  void OnFinished(const std::exception_ptr& failure);
  void ShowLoader();
  void HideLoader();
  void ReturnToForm();

  const Ref<Component> _host;
  Submission _newestSubmission;
  bool _isNewestWaiting = false;
  bool _isSending = false;
  bool _isFormClosed = false;
  std::shared_ptr<void> _shownLoader, _timeoutCounter;
  RoutineHandle _sendingRoutine;
};

}  // namespace plom
