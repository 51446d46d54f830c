// A user who does not move, with the antenna on the phone.
#pragma once

#include "IAntennaOffsetDetector.h"
#include "ITimeMachine.h"

namespace plom {

struct StandingStill : ITimeMachine, IAntennaOffsetDetector {
  GeoCoordinate CalculateCoordinateNow(const GeoCoordinate& place, UtcTime, const Vector3&) const override {
    return place;
  }
  std::optional<PositionAndRotationValue> GetPositionAndRotationAtTime(UtcTime) const override { return {}; }
  void UpdateAntennaConfiguration(AntennaPlacement, const Vector3&) override {}
  GeoCoordinate ApplyOffset(const GeoCoordinate& place, double) const override { return place; }
  Vector2d ApplyOffsetToTheDevice(const Vector2d& place, double) const override { return place; }
};

}  // namespace plom
