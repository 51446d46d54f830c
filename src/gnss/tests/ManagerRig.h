// A GnssManager with a source that fails at a chosen step.
#pragma once

#include <set>

#include "FirstActiveGnssDeviceSelectionStrategy.h"
#include "GnssManager.h"
#include "GnssRig.h"
#include "SpareGnssProviderFactory.h"
#include "TestNotificationManager.h"

namespace plom {

enum class ProviderStep { None, Create, List, ListCallback, NoDevices, Connect, ConnectCallback, Data, Stop };

// Shared by all providers of a test: the step at which they fail, and the callbacks of the connected provider.
struct TestSource {
  ProviderStep FailsAt = ProviderStep::None;
  std::string DeviceName = "Rover 7";
  std::vector<GnssDeviceInfo> PairedDevices{{"1", "one"}, {"2", "two"}};
  std::set<std::string> SwitchedOffDeviceIds, SilentDeviceIds;  // these devices cannot connect, or send nothing
  int CreatedProviderCount = 0, AliveProviderCount = 0, StopCount = 0;
  GnssMode Mode{};
  GnssDataCallback Send;  // sends a fix through the last connected provider, even after its stop
  GnssErrorCallback ReportError;

  void ThrowIfFailsAt(ProviderStep step) const {
    if (FailsAt == step) throw std::runtime_error("broken source");
  }
};

class TestProvider : public IGnssProvider {
 public:
  explicit TestProvider(TestSource& source) : _source(source) { ++source.AliveProviderCount; }
  ~TestProvider() override { --_source.AliveProviderCount; }

  void GetGnssDevicesAsync(const std::string&, GnssDevicesCallback onSuccess, GnssErrorCallback onError) override {
    _source.ThrowIfFailsAt(ProviderStep::List);
    if (_source.FailsAt == ProviderStep::ListCallback) return onError(ErrorReason("no list"));
    onSuccess(_source.FailsAt == ProviderStep::NoDevices ? std::vector<GnssDeviceInfo>() : _source.PairedDevices);
  }
  void StartListenDeviceAsync(const std::string& id, GnssConnectedCallback onSuccess, GnssErrorCallback onError,
                              GnssDataCallback onData) override {
    _source.ThrowIfFailsAt(ProviderStep::Connect);
    if (_source.FailsAt == ProviderStep::ConnectCallback || _source.SwitchedOffDeviceIds.contains(id))
      return onError(ErrorReason("no link"));
    onSuccess(_source.DeviceName, id);
    _source.Send = _source.SilentDeviceIds.contains(id) ? nullptr : onData;
    _source.ReportError = onError;
  }
  void StopListenDevice() override {
    ++_source.StopCount;
    _source.ThrowIfFailsAt(ProviderStep::Stop);
  }

 private:
  TestSource& _source;
};

struct TestFactory : IGnssProviderFactory {
  explicit TestFactory(TestSource& source) : Source(source) {}
  std::unique_ptr<IGnssProvider> CreateGnssProvider(GnssMode mode, ExternalGnssProviderDetails, Component*) override {
    EXPECT_EQ(Source.AliveProviderCount, 0);  // the old provider must be destroyed first
    Source.ThrowIfFailsAt(ProviderStep::Create);
    ++Source.CreatedProviderCount;
    Source.Mode = mode;
    return std::make_unique<TestProvider>(Source);
  }
  bool HasProvider(GnssMode, ExternalGnssProviderDetails) const override { return true; }
  TestSource& Source;
};

class GnssManagerTest : public GnssTest {
 protected:
  GnssManagerTest() {
    Notifications = &SceneObject::Create("Notifications")->Add<TestNotificationManager>();
    Manager = &SceneObject::Create("Gnss")->Add<GnssManager>();
    Manager->OnStatusChanged.AddListener(&*RoutineHost, [this](GnssStatus status) {
      EXPECT_EQ(status, Manager->GetStatus());
      Statuses.push_back(status);
    });
    Manager->OnNewGnss.AddListener(&*RoutineHost,
                                   [this](const GnssData& data) { EventLatitudes.push_back(data.Latitude); });
    Manager->Init(&*Notifications, std::make_shared<FirstActiveGnssDeviceSelectionStrategy>(),
                  std::make_shared<TestFactory>(Source), std::make_shared<SpareGnssProviderFactory>());
  }

  // Runs frames until the condition is true. Sends a fix in each frame after a provider has connected.
  bool RunWithFixes(const std::function<bool()>& condition, double limitSeconds = 60) {
    return Rig.RunUntil(
        [&] {
          if (Source.Send && Source.FailsAt != ProviderStep::Data) Source.Send(CreateFix(51, 1));
          return condition();
        },
        limitSeconds);
  }
  bool Connect() {
    Manager->ReadGnss();
    return RunWithFixes([&] { return Manager->GetStatus() != GnssStatus::Disconnected; });
  }

  TestSource Source;
  Ref<TestNotificationManager> Notifications;
  Ref<GnssManager> Manager;
  std::vector<GnssStatus> Statuses;
  std::vector<double> EventLatitudes;
};

}  // namespace plom
