// The one way to the organisation for what a user makes. A form hands over what it wants to be on record, not a
// request. One request is under way at a time, behind the loading sign; of what is wanted meanwhile the newest waits
// for its answer. Whether stored or refused, the newest follows then, and sends what the record still lacks. After no
// answer that tells, the form comes back with all that was typed, and nothing goes again by itself.
#pragma once

#include "ILoaderController.h"
#include "Task.h"

namespace plom {

// By these terms, or by those for what may be stored though no answer told it, for what a colleague has removed, and
// for a sign-in that has ended.
void ReportOutcome(const std::exception_ptr& failure, const char* stored, const char* refused);

class Sending {
 public:
  static constexpr int TIMEOUT_SECONDS = 45;  // of waiting

  struct Submission {
    std::function<Routine()> Begin;    // when its turn has come
    std::function<void()> OnStored;    // and nothing newer is wanted; the form may be open again, and changed
    std::function<void()> ReopenForm;  // the form has to; its user has been told why
    // It has failed, or no answer has told yet what is on record now: whoever shows that has to ask again.
    std::function<void()> OnStale;
    bool WaitsForAnswer = false;  // else the form comes back after a while of silence, and the answer still counts
  };

  explicit Sending(Component& host) : _host(&host) {}  // one for each

  void Send(Submission submission);
  void CancelPending() { _isNewestWaiting = false; }  // what has not gone yet
  bool IsInProgress() const { return _isUnderWay; }

  // For what a submission begins. Tells the user by these terms how a part has ended; it fails as the part does.
  Routine ReportOutcomeOf(Routine part, const char* stored, const char* refused);
  // Of uploads, which leave nothing on record: meanwhile the loading sign has a way back to the form.
  Routine WithCancelButton(Routine uploading);

 private:
  void BeginNewest();
  void Ended(const std::exception_ptr& failure);
  void ShowSign();
  void HideSign();
  void GoBack();

  const Ref<Component> _host;
  Submission _newest;
  bool _isNewestWaiting = false;
  bool _isUnderWay = false;
  bool _isFormAway = false;
  std::shared_ptr<void> _sign, _patience;
  RoutineHandle _routine;
};

}  // namespace plom
