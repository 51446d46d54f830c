// Keeps the scene aligned with the world while the user walks. Main thread.
#pragma once

#include <memory>

#include "Event.h"
#include "GeoCoordinate.h"

namespace plom {

struct DebugState;
struct GnssData;

class ILocationCorrectorsOrchestrator {
 public:
  virtual ~ILocationCorrectorsOrchestrator() = default;

  Event<> OnPositionCorrected;
  Event<double /*azimuthDegrees*/, const GnssData& /*fix*/> OnDirectionCorrected;
  Event<float /*userHeightMetres*/> OnArHeightCorrected;
  Event<> OnGnssHeightCorrected;
  Event<const GeoCoordinate& /*userLocation*/> OnReloadSceneRequested;  // he has left what is loaded

  // Starts paused.
  virtual void Start() = 0;
  virtual void Stop() = 0;  // for good
  virtual void Resume() = 0;
  virtual void Pause() = 0;

  // The record is shared: what its owner changes in it counts from the next correction on.
  virtual void ChangeState(std::shared_ptr<const DebugState> state) = 0;
  virtual void InitHeightCorrectionState(bool isAutoVerticalDriftAdjustmentEnabled, bool isGnssElevationEnabled) = 0;
  virtual bool IsArHeightCorrectionEnabled() const = 0;
  virtual void OnAutoVerticalDriftAdjustmentEnabledChanged(bool isEnabled) = 0;
  virtual void OnIsGnssElevationEnabledChanged(bool isEnabled) = 0;
};

}  // namespace plom
