// A GNSS manager over a source that fails where a test wants it to.
#pragma once

#include <set>

#include "FirstActiveGnssDeviceSelectionStrategy.h"
#include "GnssManager.h"
#include "GnssRig.h"
#include "SpareGnssProviderFactory.h"

namespace plom {

enum class Step { None, Create, List, ListAnswer, NoDevices, Connect, ConnectAnswer, Data, Stop };

// What all providers of a test share: where they fail, and the one that listens.
struct Source {
  Step FailsAt = Step::None;
  std::string DeviceName = "Rover 7";
  std::vector<GnssDeviceInfo> Paired{{"1", "one"}, {"2", "two"}};
  std::set<std::string> Off, Mute;  // their ids: those that are off, and those that say nothing, as a headset
  int Created = 0, Alive = 0, Stopped = 0;
  GnssMode Mode{};
  GnssDataCallback Send;  // of the last one that was connected, kept beyond its stop
  GnssErrorCallback Lose;

  void FailAt(Step step) const {
    if (FailsAt == step) throw std::runtime_error("broken source");
  }
};

class TestProvider : public IGnssProvider {
 public:
  explicit TestProvider(Source& source) : _source(source) { ++source.Alive; }
  ~TestProvider() override { --_source.Alive; }

  void GetGnssDevicesAsync(const std::string&, GnssDevicesCallback success, GnssErrorCallback error) override {
    _source.FailAt(Step::List);
    if (_source.FailsAt == Step::ListAnswer) return error(ErrorReason("no list"));
    success(_source.FailsAt == Step::NoDevices ? std::vector<GnssDeviceInfo>() : _source.Paired);
  }
  void StartListenDeviceAsync(const std::string& id, GnssConnectedCallback success, GnssErrorCallback error,
                              GnssDataCallback data) override {
    _source.FailAt(Step::Connect);
    if (_source.FailsAt == Step::ConnectAnswer || _source.Off.contains(id)) return error(ErrorReason("no link"));
    success(_source.DeviceName, id);
    _source.Send = _source.Mute.contains(id) ? nullptr : data;
    _source.Lose = error;
  }
  void StopListenDevice() override {
    ++_source.Stopped;
    _source.FailAt(Step::Stop);
  }

 private:
  Source& _source;
};

struct TestFactory : IGnssProviderFactory {
  explicit TestFactory(Source& source) : From(source) {}
  std::unique_ptr<IGnssProvider> CreateGnssProvider(GnssMode mode, ExternalGnssProviderDetails, Component*) override {
    EXPECT_EQ(From.Alive, 0);  // the old one lets go first
    From.FailAt(Step::Create);
    ++From.Created;
    From.Mode = mode;
    return std::make_unique<TestProvider>(From);
  }
  bool HasProvider(GnssMode, ExternalGnssProviderDetails) const override { return true; }
  Source& From;
};

struct Notifications : Component, INotificationManager {
  void ShowNotification(NotificationType, const std::string& text) override { Shown.push_back(text); }
  Guid ShowNotificationPermanent(NotificationType, const std::string&) override { return {}; }
  Guid ShowCustomNotificationPermanent(const Ref<SceneObject>&, const std::string&) override { return {}; }
  void HideNotification(const Guid&) override {}
  std::vector<std::string> Shown;
};

class GnssManagerTest : public GnssTest {
 protected:
  GnssManagerTest() {
    ToastLog = &SceneObject::Create("Notifications")->Add<Notifications>();
    Manager = &SceneObject::Create("Gnss")->Add<GnssManager>();
    Manager->OnStatusChanged.AddListener(&*Owner, [this](GnssStatus status) {
      EXPECT_EQ(status, Manager->GetStatus());
      Statuses.push_back(status);
    });
    Manager->OnNewGnss.AddListener(&*Owner, [this](const GnssData& data) { Announced.push_back(data.Latitude); });
    Manager->Init(&*ToastLog, std::make_shared<FirstActiveGnssDeviceSelectionStrategy>(),
                  std::make_shared<TestFactory>(From), std::make_shared<SpareGnssProviderFactory>());
  }

  // The source sends a fix in every frame, as long as somebody listens.
  bool RunWithData(const std::function<bool()>& condition, double limitSeconds = 60) {
    return Rig.RunUntil(
        [&] {
          if (From.Send && From.FailsAt != Step::Data) From.Send(Fix(51, 1));
          return condition();
        },
        limitSeconds);
  }
  bool Connect() {
    Manager->ReadGnss();
    return RunWithData([&] { return Manager->GetStatus() != GnssStatus::Disconnected; });
  }

  Source From;
  Ref<Notifications> ToastLog;
  Ref<GnssManager> Manager;
  std::vector<GnssStatus> Statuses;
  std::vector<double> Announced;
};

}  // namespace plom
