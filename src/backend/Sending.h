// Sends the content of a form to the organisation's server while the loader overlay is shown.
// - Each submission has the complete content that the record should have. Only one submission is sent at a time.
// - If the form submits again before the response arrives, only the newest submission waits. It is sent after a
//   success, and after a failure with a known outcome.
// - If the outcome is unknown, the waiting submission is discarded, and the form opens again with all its content.
#pragma once

#include "ILoaderController.h"
#include "Task.h"

namespace plom {

// Shows a message about the outcome of a submission. The keys are localisation keys: the message is successKey if the
// failure is null, and failureKey otherwise. Three failures have messages of their own: an unknown outcome, a record
// that a colleague has deleted, and an ended sign-in.
void ReportOutcome(const std::exception_ptr& failure, const char* successKey, const char* failureKey);

class Sending {
 public:
  static constexpr int TIMEOUT_SECONDS = 45;  // counted only while the application is in the foreground

  struct Submission {
    // Returns the routine that sends the requests. Called when this submission is due.
    std::function<Routine()> SendRequests;
    // Called after a success, unless a newer submission waits. If the timeout has reopened the form, the user may be
    // editing it.
    std::function<void()> OnStored;
    // Opens the form again after a failure, a timeout or a cancel. Not called if the form is open already, or if a
    // waiting submission is sent next.
    std::function<void()> ReopenForm;
    // Reloads the record, as it may have changed on the server. Called after a timeout, and after a failure unless a
    // waiting submission is sent next.
    std::function<void()> ReloadRecord;
    // If true, there is no timeout. If false, the form reopens after TIMEOUT_SECONDS, but a later response is still
    // handled.
    bool WaitsWithoutTimeout = false;
  };

  explicit Sending(Component& host) : _host(&host) {}  // each form has its own Sending object

  void Send(Submission submission);
  void CancelPendingSubmission() { _isSubmissionPending = false; }  // the submission that is being sent continues
  bool IsInProgress() const { return _isSending; }

  // Runs a part of Submission::SendRequests and reports its outcome with ReportOutcome. Does not report a failure if a
  // waiting submission is sent next, or if the timeout has already shown the same message. If the part fails, throws
  // its exception.
  Routine RunAndReportOutcome(Routine routine, const char* successKey, const char* failureKey);
  // Runs uploads. Meanwhile, the loader overlay has a button that cancels the uploads and opens the form again. Use
  // this method only for requests that change no records.
  Routine RunWithCancelButton(Routine uploads);

 private:
  void StartNewestSubmission();
  void OnSubmissionFinished(const std::exception_ptr& failure);
  void ShowLoader();
  void HideLoader();
  void ReturnToForm();

  const Ref<Component> _host;
  Submission _newestSubmission;
  bool _isSubmissionPending = false;
  bool _isSending = false;
  bool _isFormClosed = false;
  std::shared_ptr<void> _loaderHandle, _timeoutCounter;  // _loaderHandle is the token of the loader overlay
  RoutineHandle _sendingRoutine;
};

}  // namespace plom
