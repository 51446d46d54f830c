// A receiver and a compass whose values are set by the test.
#pragma once

#include "Component.h"
#include "IGnssManager.h"

namespace plom {

struct TestReceiver : Component, IGnssManager {
  GnssData Fix;
  GnssData ReadGnss() override { return Fix; }
  GnssStatus GetStatus() const override { return GnssStatus::ConnectedExternal; }
  RoutineOf<GnssData> ReadGnssWithTimeout(int) override { return {}; }
  RoutineOf<GnssData> ReadGnssWithTimeout() override { return {}; }
  void ChangeGnssMode(GnssMode, ExternalGnssProviderDetails) override {}
  GnssDeviceInfo GetConnectedDevice() const override { return {"1", "Rover 7"}; }
  GnssMode GetGnssMode() const override { return GnssMode::ExternalOnly; }
};

struct TestCompass : Component, ICompassManager {
  float Heading = 0;
  bool IsRunning = true;
  float GetCurrentCompassTrueHeading() override { return Heading; }
  std::optional<float> ReadCompass() override { return IsRunning ? std::optional(Heading) : std::nullopt; }
};

}  // namespace plom
