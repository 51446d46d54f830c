// Corrects the scene's position, height and direction while the user walks. Only for the main thread.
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
  Event<const GeoCoordinate& /*userLocation*/> OnReloadSceneRequested;  // the user is too far from the loaded scene

  // Starts in the paused state: nothing is corrected until Resume() is called.
  virtual void Start() = 0;
  virtual void Stop() = 0;  // after this, Start() must not be called again
  virtual void Resume() = 0;
  virtual void Pause() = 0;

  // Sets the settings, which are shared: if their owner changes them, the next correction uses the new values.
  virtual void ChangeState(std::shared_ptr<const DebugState> state) = 0;
  // Sets the initial values of two options. Later changes are passed to the functions whose names end with "Changed".
  virtual void InitHeightCorrectionState(bool isAutoVerticalDriftAdjustmentEnabled, bool isGnssElevationEnabled) = 0;
  virtual bool IsArHeightCorrectionEnabled() const = 0;
  virtual void OnAutoVerticalDriftAdjustmentEnabledChanged(bool isEnabled) = 0;
  virtual void OnIsGnssElevationEnabledChanged(bool isEnabled) = 0;
};

}  // namespace plom
