/*
 * Answers where the phone and the receivers outside it are now, or were some seconds ago, so that
 * sensors with a delay can measure the past. The constructor reads the site, the ground, the
 * waypoints and the hand's movement from the scenario. PlacePhone() and ResumeScenarioWalk() only
 * append to a history, from which SteadyPoseAt() chooses between a placed pose and the scenario's
 * walk, and WithHandMovement() then adds the hand. Covered skies and receivers left behind are
 * kept as periods. All these times count from the moment of construction.
 */
#include "SimulatedWalk.h"

#include <limits>
#include <numbers>

#include "GpsUtils.h"
#include "PhoneClock.h"
#include "SiteGround.h"

namespace plom {
namespace {

constexpr float PHONE_HEIGHT = 1.5f;  // metres above the ground

// AddPoseChange() keeps enough history for requests up to this far back. Beyond it, a placed pose
// may already be gone, and SteadyPoseAt() falls back to the scenario's walk.
constexpr double MAX_SENSOR_DELAY = 10;  // seconds

// Returns an irregular oscillation between -1 and 1 of about this frequency.
float Oscillate(double seconds, double hertz) {
  const double angle = 2 * std::numbers::pi * hertz * seconds;
  // The weights add up to 1, which keeps the sum between -1 and 1. The odd ratio of the two
  // frequencies hides the repetition.
  return static_cast<float>(0.6 * std::sin(angle) + 0.4 * std::sin(1.618 * angle + 1));
}

// Turns the shorter way round. From 350 to 10, the remainder of -340 is 20, so half way is 360,
// not 180. The result can lie outside 0 to 360.
float InterpolateAngle(float from, float to, float ratio) { return from + std::remainder(to - from, 360.0f) * ratio; }

TruePose Interpolate(const TruePose& from, const TruePose& to, double ratio) {
  const auto floatRatio = static_cast<float>(ratio);
  return {glm::mix(from.Position, to.Position, floatRatio),
          InterpolateAngle(from.HeadingDegrees, to.HeadingDegrees, floatRatio),
          glm::mix(from.PitchDegrees, to.PitchDegrees, floatRatio),
          glm::mix(from.RollDegrees, to.RollDegrees, floatRatio)};
}

}  // namespace

SimulatedWalk::SimulatedWalk(const Scenario& scenario)
    : _ground(std::make_shared<SiteGround>()), _startedAt(TrueClock().MonotonicSeconds()) {
  if (const FileLine* siteLine = scenario.FindLastLine("site")) {
    const double latitude = siteLine->NumberArgument(0, "a latitude"),
                 longitude = siteLine->NumberArgument(1, "a longitude");
    // A coordinate out of range is reported through the scenario's line, like its other errors.
    try {
      _siteOrigin = GeoCoordinate(latitude, longitude, siteLine->NumberArgumentOr(2, 0, "an altitude"));
    } catch (const std::out_of_range& error) {
      siteLine->ThrowError(error.what());
    }
  }
  // The ground gets its lines grouped by command, in the order of COMMANDS, whatever their order
  // in the scenario.
  for (const char* command : SiteGround::COMMANDS)
    for (const FileLine& line : scenario.FindLines(command)) _ground->Read(line);
  for (const FileLine& line : scenario.FindLines("walk")) {
    const double walkSeconds = line.NumberArgument(0, "seconds from the start");
    // ScenarioPoseAt() relies on rising times: it takes the first later waypoint and the one
    // before it as neighbours.
    if (!_waypoints.empty() && walkSeconds <= _waypoints.back().WalkSeconds)
      line.ThrowError("expected a later time than in the line before.");
    const Vector3 position(line.NumberArgument(1, "metres east"), PHONE_HEIGHT, line.NumberArgument(2, "metres north"));
    _waypoints.push_back({walkSeconds,
                          {position, static_cast<float>(line.NumberArgument(3, "a heading")),
                           static_cast<float>(line.NumberArgumentOr(4, 0, "a pitch")),
                           static_cast<float>(line.NumberArgumentOr(5, 0, "a roll"))}});
  }
  if (const FileLine* handLine = scenario.FindLastLine("hand"))
    _handMovement = {static_cast<float>(handLine->NumberArgument(0, "degrees that it leans")),
                     static_cast<float>(handLine->NumberArgumentOr(1, 0, "degrees that it trembles")),
                     handLine->NumberArgumentOr(2, 0, "seconds between looks at the feet")};
  // Guarantees at least one waypoint, because ScenarioPoseAt() calls front() and back() without a
  // check.
  if (_waypoints.empty()) _waypoints.push_back({0, {}});
}

TruePose SimulatedWalk::ScenarioPoseAt(double walkSeconds) const {
  const auto nextWaypoint = std::find_if(_waypoints.begin(), _waypoints.end(),
                                         [&](const Waypoint& point) { return point.WalkSeconds > walkSeconds; });
  if (nextWaypoint == _waypoints.begin()) return _waypoints.front().Pose;
  if (nextWaypoint == _waypoints.end()) return _waypoints.back().Pose;
  const Waypoint& previousWaypoint = *std::prev(nextWaypoint);
  // The next waypoint is later than walkSeconds and the previous one is not, so the divisor is
  // positive. With waypoints at 0 and 10 seconds, second 4 gives the ratio 0.4.
  return Interpolate(
      previousWaypoint.Pose, nextWaypoint->Pose,
      (walkSeconds - previousWaypoint.WalkSeconds) / (nextWaypoint->WalkSeconds - previousWaypoint.WalkSeconds));
}

double SimulatedWalk::ElapsedSeconds() const { return TrueClock().MonotonicSeconds() - _startedAt; }

void SimulatedWalk::AddPoseChange(const std::optional<TruePose>& placedPose) {
  const double now = ElapsedSeconds();
  // Removes poses that no sensor needs any more. While the sky is covered, keeps the last poses under the open sky,
  // because sensors still report the last position there.
  const double signalLostAt = SkyCoveredSince(now - MAX_SENSOR_DELAY).value_or(now);
  // Tests the second entry, because the first one stays in effect until then. With a limit of 20
  // and changes at 5, 12 and 25, only the first is removed: the pose of 12 still applies at 20.
  while (_poseHistory.size() > 1 && _poseHistory[1].WalkSeconds < signalLostAt - MAX_SENSOR_DELAY)
    _poseHistory.pop_front();
  _poseHistory.push_back({now, placedPose});
}

// Returns the pose at this time, without the movements of the hand. Interpolates between poses that PlacePhone() has
// set in successive frames.
TruePose SimulatedWalk::SteadyPoseAt(double walkSeconds) const {
  constexpr double MAX_FRAME_SECONDS = 0.1;
  // Searches from the newest change for one that is not later than walkSeconds. base() then points
  // to the change after it, or to begin() if there is none.
  const auto nextPoseChange = std::find_if(_poseHistory.rbegin(), _poseHistory.rend(), [&](const PoseChange& change) {
                                return change.WalkSeconds <= walkSeconds;
                              }).base();
  if (nextPoseChange == _poseHistory.begin() || !std::prev(nextPoseChange)->PlacedPose)
    return ScenarioPoseAt(walkSeconds);
  const PoseChange& previousPoseChange = *std::prev(nextPoseChange);
  // Holds the placed pose if nothing follows, if the scenario's walk resumes next, or if the gap
  // is too long for successive frames. A phone that is placed once and moved a minute later jumps
  // and does not glide.
  if (nextPoseChange == _poseHistory.end() || !nextPoseChange->PlacedPose ||
      nextPoseChange->WalkSeconds - previousPoseChange.WalkSeconds > MAX_FRAME_SECONDS)
    return *previousPoseChange.PlacedPose;
  return Interpolate(
      *previousPoseChange.PlacedPose, *nextPoseChange->PlacedPose,
      (walkSeconds - previousPoseChange.WalkSeconds) / (nextPoseChange->WalkSeconds - previousPoseChange.WalkSeconds));
}

// Depends only on the pose and the time, so all requests for the same moment get the same
// movement.
TruePose SimulatedWalk::WithHandMovement(TruePose pose, double walkSeconds) const {
  constexpr double LEAN_HERTZ = 0.13, TREMBLE_HERTZ = 7.3;
  constexpr float FEET_LOOK_PITCH_DEGREES = 100;
  constexpr double FEET_LOOK_SECONDS = 4;  // to look down, and up again
  pose.RollDegrees += _handMovement.LeanDegrees * Oscillate(walkSeconds, LEAN_HERTZ);
  pose.RollDegrees += _handMovement.TrembleDegrees * Oscillate(walkSeconds, TREMBLE_HERTZ);
  // The shifted times keep the axes from trembling in step.
  pose.HeadingDegrees += _handMovement.TrembleDegrees * Oscillate(walkSeconds + 1, TREMBLE_HERTZ);
  pose.PitchDegrees += _handMovement.TrembleDegrees * Oscillate(walkSeconds + 2, TREMBLE_HERTZ);
  // Also keeps a zero out of std::fmod() below.
  if (_handMovement.SecondsBetweenLooks <= 0) return pose;
  const double secondsToLookEnd =
      _handMovement.SecondsBetweenLooks - std::fmod(std::max(walkSeconds, 0.0), _handMovement.SecondsBetweenLooks);
  // 0 while the camera looks in its usual direction, 1 while it looks at the feet.
  const double feetLookRatio = std::clamp(2 - std::abs(secondsToLookEnd - FEET_LOOK_SECONDS / 2), 0.0, 1.0);
  // The polynomial starts and ends each turn gently. At the full ratio, it replaces the usual
  // pitch and its trembling.
  pose.PitchDegrees = glm::mix(pose.PitchDegrees, FEET_LOOK_PITCH_DEGREES,
                               static_cast<float>(feetLookRatio * feetLookRatio * (3 - 2 * feetLookRatio)));
  return pose;
}

TruePose SimulatedWalk::PoseSecondsAgo(double seconds) const {
  const double walkSeconds = ElapsedSeconds() - seconds;
  return WithHandMovement(SteadyPoseAt(walkSeconds), walkSeconds);
}

void SimulatedWalk::SetSkyCovered(bool isCovered) {
  const double now = ElapsedSeconds();
  // An open period ends at infinity, so the minimum closes it now but leaves a closed one as it
  // was.
  if (!_coveredSkyPeriods.empty()) _coveredSkyPeriods.back().second = std::min(_coveredSkyPeriods.back().second, now);
  if (isCovered) _coveredSkyPeriods.emplace_back(now, std::numeric_limits<double>::infinity());
}

std::optional<double> SimulatedWalk::SkyCoveredSince(double walkSeconds) const {
  // The start belongs to the period and the end does not.
  for (const auto& [skyCoveredAt, skyUncoveredAt] : _coveredSkyPeriods)
    if (skyCoveredAt <= walkSeconds && walkSeconds < skyUncoveredAt) return skyCoveredAt;
  return {};
}

void SimulatedWalk::SetReceiversLeftBehind(bool areLeft) {
  const double now = ElapsedSeconds();
  if (!_leftBehindPeriods.empty())
    _leftBehindPeriods.back().EndSeconds = std::min(_leftBehindPeriods.back().EndSeconds, now);
  // Freezes the pose with the hand's movement at this moment.
  if (areLeft) _leftBehindPeriods.push_back({now, std::numeric_limits<double>::infinity(), CurrentPose()});
}

void SimulatedWalk::MoveReceiversTo(const TruePose& pose) {
  SetReceiversLeftBehind(true);
  // The call above has just opened a new period, so back() exists. Earlier periods keep their
  // poses for delayed requests.
  _leftBehindPeriods.back().ReceiversPose = pose;
}

TruePose SimulatedWalk::ReceiversPoseSecondsAgo(double seconds) const {
  const double walkSeconds = ElapsedSeconds() - seconds;
  for (const LeftBehindPeriod& leftBehindPeriod : _leftBehindPeriods)
    if (leftBehindPeriod.StartSeconds <= walkSeconds && walkSeconds < leftBehindPeriod.EndSeconds)
      return leftBehindPeriod.ReceiversPose;
  return PoseSecondsAgo(seconds);
}

Vector3 SimulatedWalk::WithHeightAboveOrigin(const Vector3& position) const {
  return position + UP * static_cast<float>(_ground->HeightAt(position.x, position.z));
}

GeoCoordinate SimulatedWalk::ToGeo(const Vector3& position) const {
  // The conversion expects east, north, up, but y is up in a Vector3.
  const Geodetic location = GpsUtils::EnuToGeodetic({position.x, position.z, WithHeightAboveOrigin(position).y},
                                                    _siteOrigin.Latitude, _siteOrigin.Longitude, _siteOrigin.Altitude);
  return {location.Latitude, location.Longitude, location.Height};
}

}  // namespace plom
