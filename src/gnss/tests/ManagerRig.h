// A GnssManager with a source that fails at a chosen step.
#pragma once

#include <set>

#include "FirstActiveGnssDeviceSelectionStrategy.h"
#include "GnssManager.h"
#include "GnssRig.h"
#include "SpareGnssProviderFactory.h"

namespace plom {

enum class Step { None, Create, List, ListCallback, NoDevices, Connect, ConnectCallback, Data, Stop };

// Shared by all providers of a test: where they fail, and the callbacks of the one that is connected.
struct TestSource {
  Step FailsAt = Step::None;
  std::string DeviceName = "Rover 7";
  std::vector<GnssDeviceInfo> Paired{{"1", "one"}, {"2", "two"}};
  std::set<std::string> SwitchedOff, Silent;  // ids of devices that cannot connect, or that send nothing
  int CreatedCount = 0, AliveCount = 0, StopCount = 0;
  GnssMode Mode{};
  GnssDataCallback Send;  // of the last connected provider, also after its stop
  GnssErrorCallback ReportError;

  void ThrowAt(Step step) const {
    if (FailsAt == step) throw std::runtime_error("broken source");
  }
};

class TestProvider : public IGnssProvider {
 public:
  explicit TestProvider(TestSource& source) : _source(source) { ++source.AliveCount; }
  ~TestProvider() override { --_source.AliveCount; }

  void GetGnssDevicesAsync(const std::string&, GnssDevicesCallback success, GnssErrorCallback error) override {
    _source.ThrowAt(Step::List);
    if (_source.FailsAt == Step::ListCallback) return error(ErrorReason("no list"));
    success(_source.FailsAt == Step::NoDevices ? std::vector<GnssDeviceInfo>() : _source.Paired);
  }
  void StartListenDeviceAsync(const std::string& id, GnssConnectedCallback success, GnssErrorCallback error,
                              GnssDataCallback data) override {
    _source.ThrowAt(Step::Connect);
    if (_source.FailsAt == Step::ConnectCallback || _source.SwitchedOff.contains(id))
      return error(ErrorReason("no link"));
    success(_source.DeviceName, id);
    _source.Send = _source.Silent.contains(id) ? nullptr : data;
    _source.ReportError = error;
  }
  void StopListenDevice() override {
    ++_source.StopCount;
    _source.ThrowAt(Step::Stop);
  }

 private:
  TestSource& _source;
};

struct TestFactory : IGnssProviderFactory {
  explicit TestFactory(TestSource& source) : Source(source) {}
  std::unique_ptr<IGnssProvider> CreateGnssProvider(GnssMode mode, ExternalGnssProviderDetails, Component*) override {
    EXPECT_EQ(Source.AliveCount, 0);  // the old provider must be destroyed first
    Source.ThrowAt(Step::Create);
    ++Source.CreatedCount;
    Source.Mode = mode;
    return std::make_unique<TestProvider>(Source);
  }
  bool HasProvider(GnssMode, ExternalGnssProviderDetails) const override { return true; }
  TestSource& Source;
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
    Manager->OnNewGnss.AddListener(&*Owner,
                                   [this](const GnssData& data) { AnnouncedLatitudes.push_back(data.Latitude); });
    Manager->Init(&*ToastLog, std::make_shared<FirstActiveGnssDeviceSelectionStrategy>(),
                  std::make_shared<TestFactory>(Source), std::make_shared<SpareGnssProviderFactory>());
  }

  // Runs frames, and sends a fix in each one after a provider has connected.
  bool RunWithData(const std::function<bool()>& condition, double limitSeconds = 60) {
    return Rig.RunUntil(
        [&] {
          if (Source.Send && Source.FailsAt != Step::Data) Source.Send(Fix(51, 1));
          return condition();
        },
        limitSeconds);
  }
  bool Connect() {
    Manager->ReadGnss();
    return RunWithData([&] { return Manager->GetStatus() != GnssStatus::Disconnected; });
  }

  TestSource Source;
  Ref<Notifications> ToastLog;
  Ref<GnssManager> Manager;
  std::vector<GnssStatus> Statuses;
  std::vector<double> AnnouncedLatitudes;
};

}  // namespace plom
