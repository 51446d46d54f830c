// Correctors that do nothing; a test raises their events.
#pragma once

#include "ILocationCorrectorsOrchestrator.h"

namespace plom {

// Implements the interface with empty methods and reports the AR height correction as disabled.
// Nothing happens by itself, so a test alone decides when the inherited events are raised.
struct CorrectorsStandIn : ILocationCorrectorsOrchestrator {
  void Start() override {}
  void Stop() override {}
  void Resume() override {}
  void Pause() override {}
  void ChangeState(std::shared_ptr<const DebugState>) override {}
  void InitHeightCorrectionState(bool, bool) override {}
  bool IsArHeightCorrectionEnabled() const override { return false; }
  void OnAutoVerticalDriftAdjustmentEnabledChanged(bool) override {}
  void OnIsGnssElevationEnabledChanged(bool) override {}
};

}  // namespace plom
