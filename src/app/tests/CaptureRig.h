// A user who makes things in the whole application while services fail: gateways give up after storing, others are
// silent or refuse.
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
  // Services may be silent, so that requests hold the clock only for a moment.
  static constexpr double HOLD_SECONDS = 0.1, FRAME = 0.1;

  virtual void BeforeEachFrame() {}  // before each frame

  int Any(int count) { return static_cast<int>(Chance.Between(0, count)); }

  // On the phone as the last process has left it.
  void Restart(const std::string& link = {}) {
    RestoreServices();
    Rig.reset();
    StopHttp();  // nothing of the ended process goes on
    Start(link, HOLD_SECONDS);
    Rig->AdvanceWithoutFrames(3600.0 * ++_starts);  // each has an hour of its own
    const auto hasTemplates = [] { return SingletonOf<TemplatesCacheProvider>().IsTemplatesLoaded("acme", "north"); };
    ASSERT_TRUE(Await([&] { return Main->CurrentState() == State::Scene && hasTemplates() && !IsClear(); }));
  }
  static bool IsClear() { return SingletonOf<SceneManager>().IsClearScene(); }

  bool Await(const std::function<bool()>& condition, double seconds = 200) {
    const double end = Now() + seconds;
    while (!condition()) {
      if (Now() > end) return false;
      if (_answersAt > 0 && Now() > _answersAt) RestoreServices();
      BeforeEachFrame();
      Rig->RunFrames(1, FRAME);
      for (auto* toast : SingletonOf<NotificationManager>().Object().GetAllInChildren<TextGraphic>())
        _told.insert(toast->Text());
    }
    return true;
  }
  void Pass(double seconds) {
    const double end = Now() + seconds;
    Await([&] { return Now() >= end; });
  }
  double Now() const { return Rig ? Rig->Clock().MonotonicSeconds() : 0; }

  void RestoreServices() {
    _answersAt = 0;
    Server.ClearFaults();
  }
  // For the next request of that path, or for none.
  void InjectRandomFault(const std::string& path) {
    RestoreServices();
    DemoServer::Fault fault{.Path = path, .Times = 1};
    switch (Any(9)) {
      case 0: fault.Status = 500; break;
      case 1: fault.Status = Chance.OneOf<int>({502, 504}); break;
      case 2: fault.Status = Chance.OneOf<int>({502, 504}); [[fallthrough]];
      case 3: fault.IsResponseLost = true; break;
      case 4: fault.Status = 500; [[fallthrough]];
      case 5:
        fault.DelaySeconds = 600;
        _answersAt = Now() + Chance.Between(5, 57);
        break;
      case 6:  // and the service stores it later
        fault = {.Path = path, .Status = 504, .IsResponseLost = true, .StoredAfterSeconds = 600, .Times = 1};
        _answersAt = Now() + Chance.Between(2, 50);
        break;
      default: return;
    }
    Server.Fail(fault);
  }
  void Raise(Event event, State state) {
    Main->TriggerEvent(event);
    ASSERT_TRUE(Await([&] { return Main->CurrentState() == state; }));
  }

  bool WasToastShown(const char* term) const { return _told.contains(Localise(term)); }
  bool IsOutcomeUnknown() const { return WasToastShown("SystemMessages/may_have_been_stored"); }
  void ClearShownToasts() { _told.clear(); }

  Dice Chance{0};

 private:
  std::set<std::string> _told;
  int _starts = 0;
  double _answersAt = 0;  // when a silent service speaks again; 0: none is silent
};

}  // namespace plom
