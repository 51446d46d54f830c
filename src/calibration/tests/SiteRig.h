// Test fixture: a phone on the demo organisation's site, with a receiver, a compass and the screen under test.
#pragma once

#include "../correctors/tests/WalkRig.h"
#include "Button.h"
#include "DisplayOrientation.h"
#include "Localisation.h"
#include "OrganisationTest.h"
#include "TestNotificationManager.h"
#include "TestReceiver.h"

namespace plom {

// A receiver whose ReadGnssWithTimeout() takes some time.
struct SlowReceiver : Receiver {
  // A delay of 0 is the default; a test raises it to study what happens while a fix is pending.
  double FixDelaySeconds = 0;
  RoutineOf<GnssData> ReadGnssWithTimeout(int) override { return ReadAfterDelay(this); }
  static RoutineOf<GnssData> ReadAfterDelay(SlowReceiver* receiver) {
    // The delay is yielded first and the fix last, so the reading is taken when the wait is over
    // and reflects the receiver's state at that time.
    co_yield plom::Seconds{receiver->FixDelaySeconds};
    co_yield receiver->ReadGnss();
  }
};

class SiteTest : public WithOrganisation<WalkTest> {
 protected:
  explicit SiteTest(double maxClockPauseSeconds = 20) : WithOrganisation(maxClockPauseSeconds) {
    LoadLocalisation(ResourceFolder() / "Localisation");
    SceneObject& host = RoutineHost->Object();
    // Removes the receiver of the base fixture before its replacement is added, so the host does
    // not carry both.
    DestroyNow(Ref<Component>(&*Gnss));
    SlowGnss = &host.Add<SlowReceiver>();
    // Gnss and SlowGnss now name the same component: code of the base fixture and a test that sets
    // FixDelaySeconds act on one receiver.
    Gnss = SlowGnss.Get();
    Gnss->Mode = GnssMode::Internal;
    Compass = &host.Add<TestCompass>();
    Toasts = &host.Add<TestNotificationManager>();
    host.Add<DisplayOrientation>();
  }

  // Screen must have been set by the derived test, and the path must exist, because the result is
  // dereferenced unchecked.
  SceneObject& Part(std::string_view path) const { return *Screen->FindByPath(path); }
  void Click(std::string_view path) const { Part(path).Get<Button>()->Click(); }
  std::string PermanentNotice() const {
    return Toasts->PermanentTexts.empty() ? "" : Toasts->PermanentTexts.begin()->second;
  }
  void Drag(const Vector2& from, const Vector2& to) {
    Rig.Press(from);
    Rig.MoveTo(to);
    Rig.Release(to);
  }

  Ref<SlowReceiver> SlowGnss;
  Ref<TestCompass> Compass;
  Ref<TestNotificationManager> Toasts;
  Ref<SceneObject> Screen;
};

}  // namespace plom
