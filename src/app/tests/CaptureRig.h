// A test fixture for the complete application, in which the user saves records while requests fail. The server may
// refuse a request, delay it, or save a record without a response.
#pragma once

#include "ApplicationTest.h"
#include "Localisation.h"
#include "NotificationManager.h"
#include "RandomDay.h"
#include "SceneManager.h"
#include "TemplatesCacheProvider.h"

namespace plom {

class CaptureRig : public ApplicationTest {
 protected:
  // Requests pause the virtual clock only for this time, because some responses are delayed until the clock advances.
  static constexpr double MAX_CLOCK_PAUSE_SECONDS = 0.1;  // of real time
  static constexpr double FRAME_SECONDS = 0.1;

  virtual void BeforeEachFrame() {}  // called by WaitUntil() and Wait()

  // Returns a random number from 0 to count - 1.
  int RandomBelow(int count) { return static_cast<int>(Random.Between(0, count)); }

  // Starts or restarts the application with the data on the phone. Waits until the scene and the templates are loaded.
  void Restart(const std::string& link = {}) {
    ClearServerFaults();
    Rig.reset();
    StopHttp();  // ends the requests of the old process
    Start(link, MAX_CLOCK_PAUSE_SECONDS);
    Rig->AdvanceWithoutFrames(3600.0 * ++_applicationStartCount);  // the new clock must not repeat earlier times
    const auto areTemplatesLoaded = [] {
      return SingletonOf<TemplatesCacheProvider>().IsTemplatesLoaded("acme", "north");
    };
    ASSERT_TRUE(WaitUntil(
        [&] { return MainScene->CurrentState() == State::Scene && areTemplatesLoaded() && IsSceneLoaded(); }));
  }
  static bool IsSceneLoaded() { return !SingletonOf<SceneManager>().IsClearScene(); }

  // Runs frames until the condition is true. Returns false if that takes longer than `seconds` on the virtual clock.
  bool WaitUntil(const std::function<bool()>& condition, double seconds = 200) {
    const double stopWaitingAt = MonotonicSeconds() + seconds;
    while (!condition()) {
      if (MonotonicSeconds() > stopWaitingAt) return false;
      if (_responseDelayEndsAt > 0 && MonotonicSeconds() > _responseDelayEndsAt) ClearServerFaults();
      BeforeEachFrame();
      Rig->RunFrames(1, FRAME_SECONDS);
      for (auto* toast : SingletonOf<NotificationManager>().Object().GetAllInChildren<TextGraphic>())
        _shownToastTexts.insert(toast->Text());
    }
    return true;
  }
  void Wait(double seconds) {
    const double stopWaitingAt = MonotonicSeconds() + seconds;
    WaitUntil([&] { return MonotonicSeconds() >= stopWaitingAt; });
  }
  double MonotonicSeconds() const { return Rig ? Rig->Clock().MonotonicSeconds() : 0; }

  void ClearServerFaults() {
    _responseDelayEndsAt = 0;
    Server.ClearFaults();
  }
  // Chooses at random whether the next request to this path fails, is delayed or succeeds.
  void InjectRandomFault(const std::string& path) {
    ClearServerFaults();
    DemoServer::Fault fault{.Path = path, .Times = 1};
    switch (RandomBelow(9)) {
      case 0: fault.Status = 500; break;
      case 1: fault.Status = Random.OneOf<int>({502, 504}); break;
      case 2: fault.Status = Random.OneOf<int>({502, 504}); [[fallthrough]];
      case 3: fault.IsResponseLost = true; break;
      case 4: fault.Status = 500; [[fallthrough]];
      case 5:
        fault.DelaySeconds = 600;
        _responseDelayEndsAt = MonotonicSeconds() + Random.Between(5, 57);
        break;
      case 6:  // a gateway reports a timeout, and the server saves the record later
        fault = {.Path = path, .Status = 504, .IsResponseLost = true, .HandledAfterSeconds = 600, .Times = 1};
        _responseDelayEndsAt = MonotonicSeconds() + Random.Between(2, 50);
        break;
      default: return;
    }
    Server.AddFault(fault);
  }
  // Triggers the event and waits for this state.
  void TriggerEventAndWait(Event event, State state) {
    MainScene->TriggerEvent(event);
    ASSERT_TRUE(WaitUntil([&] { return MainScene->CurrentState() == state; }));
  }

  bool WasToastShown(const char* textKey) const { return _shownToastTexts.contains(Localise(textKey)); }
  bool IsRequestOutcomeUnknown() const { return WasToastShown("SystemMessages/may_have_been_stored"); }
  void ClearShownToasts() { _shownToastTexts.clear(); }

  Dice Random{0};

 private:
  std::set<std::string> _shownToastTexts;  // since ClearShownToasts()
  int _applicationStartCount = 0;
  // When WaitUntil() ends the delay of a response, in monotonic seconds. 0: no response is delayed.
  double _responseDelayEndsAt = 0;
};

}  // namespace plom
