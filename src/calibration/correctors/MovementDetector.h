// Detects if the user stands still, and if the phone's heading is stable, compared with a second ago.
#pragma once

#include <optional>

#include "GnssData.h"
#include "ILog.h"
#include "INtpProvider.h"
#include "ITimeMachine.h"

namespace plom {

// IsUserStay() and IsDirectionStable() return false and log a warning if the camera's pose a second ago is unknown.
struct MovementDetector {
  static constexpr float TIME_DIFFERENCE_WARING_THRESHOLD_SECONDS = 3;
  static constexpr float MAX_EXPECTED_TIME_CORRECTION_ERROR_SECONDS = 0.1f;
  static constexpr float STAY_THRESHOLD_METERS = 0.07f;
  static constexpr float STABLE_DIRECTION_INDICATOR_DEGREES = 10;
  static constexpr float TIME_THRESHOLD_SECONDS = 1;

  static bool IsUserStay(const GnssData& gnssData, const Vector3& currentPosition, ILog& log,
                         const INtpProvider& ntpProvider, const ITimeMachine& timeMachine);
  static bool IsDirectionStable(const GnssData& gnssData, float currentHeading, ILog& log,
                                const INtpProvider& ntpProvider, const ITimeMachine& timeMachine);
  static std::optional<PositionAndRotationValue> GetPositionAndRotationBefore(const GnssData& gnssData, ILog& log,
                                                                              const INtpProvider& ntpProvider,
                                                                              const ITimeMachine& timeMachine);
};

}  // namespace plom
