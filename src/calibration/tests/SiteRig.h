// Test fixture: a phone on the demo organisation's site, with a receiver, a compass and the screen under test.
#pragma once

#include "../correctors/tests/WalkRig.h"
#include "Button.h"
#include "DisplayOrientation.h"
#include "INotificationManager.h"
#include "Localisation.h"
#include "OrganisationTest.h"
#include "TestReceiver.h"

namespace plom {

struct TestToasts : Component, INotificationManager {
  std::vector<std::string> Texts;
  std::map<Guid, std::string> PermanentTexts;
  void ShowNotification(NotificationType, const std::string& text) override { Texts.push_back(text); }
  Guid ShowNotificationPermanent(NotificationType, const std::string& text) override {
    const Guid id = Guid::New();
    PermanentTexts[id] = text;
    return id;
  }
  Guid ShowCustomNotificationPermanent(const Ref<SceneObject>&, const std::string&) override { return {}; }
  void HideNotification(const Guid& id) override { PermanentTexts.erase(id); }
};

// A receiver whose ReadGnssWithTimeout() takes some time.
struct SlowReceiver : Receiver {
  double FixDelaySeconds = 0;
  RoutineOf<GnssData> ReadGnssWithTimeout(int) override { return ReadAfterDelay(this); }
  static RoutineOf<GnssData> ReadAfterDelay(SlowReceiver* receiver) {
    co_yield plom::Seconds{receiver->FixDelaySeconds};
    co_yield receiver->ReadGnss();
  }
};

class SiteTest : public WithOrganisation<WalkTest> {
 protected:
  explicit SiteTest(double maxClockPauseSeconds = 20) : WithOrganisation(maxClockPauseSeconds) {
    LoadLocalisation(ResourceFolder() / "Localisation");
    SceneObject& host = RoutineHost->Object();
    DestroyNow(Ref<Component>(&*Gnss));
    SlowGnss = &host.Add<SlowReceiver>();
    Gnss = SlowGnss.Get();
    Gnss->Mode = GnssMode::Internal;
    Compass = &host.Add<TestCompass>();
    Toasts = &host.Add<TestToasts>();
    host.Add<DisplayOrientation>();
  }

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
  Ref<TestToasts> Toasts;
  Ref<SceneObject> Screen;
};

}  // namespace plom
