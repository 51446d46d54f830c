/*
 * Compares the current position or heading with the camera's pose one second ago in network time.
 * Both checks get that pose from GetPositionAndRotationBefore(), which counts back from now and
 * uses the time of the fix only to decide about a log message.
 */
#include "MovementDetector.h"

#include <cmath>

#include "Clock.h"
#include "GnssDataExtensions.h"

namespace plom {

std::optional<PositionAndRotationValue> MovementDetector::GetPositionAndRotationBefore(
    const GnssData& gnssData, ILog& log, const INtpProvider& ntpProvider, const ITimeMachine& timeMachine) {
  const UtcTime now = ntpProvider.ToNetworkTime(CurrentClock().UtcNow());
  const UtcTime fixTime = EstimateFixTime(gnssData, ntpProvider);
  // The limit is 3.1 s in either direction: a fix from 3.05 s ago is not logged, one from 3.2 s
  // ago is. The result is the same in both cases.
  if (std::abs(SecondsBetween(fixTime, now)) >
      TIME_DIFFERENCE_WARING_THRESHOLD_SECONDS + MAX_EXPECTED_TIME_CORRECTION_ERROR_SECONDS)
    log.LogInfoFormat(
        "Gnss position was calculated before time period where we detect user's movement, movement classification can "
        "be incorrect: fix time {0:MM/dd/yyyy HH:mm:ss.ff}, now network time {1:MM/dd/yyyy HH:mm:ss.ff}",
        fixTime, now);
  const auto pastPose = timeMachine.GetPositionAndRotationAtTime(AddSeconds(now, -TIME_THRESHOLD_SECONDS));
  if (!pastPose)
    log.LogWarningFormat("Can't detect direction and postion {0} seconds ago, movement classification can be incorrect",
                         TIME_THRESHOLD_SECONDS);
  return pastPose;
}

bool MovementDetector::IsUserStay(const GnssData& gnssData, const Vector3& currentPosition, ILog& log,
                                  const INtpProvider& ntpProvider, const ITimeMachine& timeMachine) {
  const auto pastPose = GetPositionAndRotationBefore(gnssData, log, ntpProvider, timeMachine);
  // The distance includes the height, so raising the phone by 8 cm also counts as movement.
  return pastPose && glm::distance(pastPose->Position, currentPosition) <= STAY_THRESHOLD_METERS;
}

bool MovementDetector::IsDirectionStable(const GnssData& gnssData, float currentHeading, ILog& log,
                                         const INtpProvider& ntpProvider, const ITimeMachine& timeMachine) {
  constexpr float FULL_TURN = 360;
  const auto pastPose = GetPositionAndRotationBefore(gnssData, log, ntpProvider, timeMachine);
  // The remainder brings the difference into the range from -180 to 180. Headings of 355 and 5
  // differ by 350, which becomes -10, so they still count as stable.
  return pastPose &&
         std::abs(std::remainder(currentHeading - pastPose->Heading, FULL_TURN)) <= STABLE_DIRECTION_INDICATOR_DEGREES;
}

}  // namespace plom
