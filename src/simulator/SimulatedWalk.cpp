#include "SimulatedWalk.h"

#include <limits>
#include <numbers>

#include "GpsUtils.h"
#include "PhoneClock.h"
#include "SiteGround.h"

namespace plom {
namespace {

constexpr float HOLDING_HEIGHT = 1.5f;  // metres above the ground

constexpr double MAX_SENSOR_DELAY = 10;  // seconds

// Returns an irregular oscillation between -1 and 1 of about this frequency.
float Oscillate(double seconds, double hertz) {
  const double angle = 2 * std::numbers::pi * hertz * seconds;
  return static_cast<float>(0.6 * std::sin(angle) + 0.4 * std::sin(1.618 * angle + 1));
}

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
    : _ground(std::make_shared<SiteGround>()), _startSeconds(TrueClock().MonotonicSeconds()) {
  if (const FileLine* site = scenario.Line("site")) {
    const double latitude = site->Number(0, "a latitude"), longitude = site->Number(1, "a longitude");
    try {
      _siteOrigin = GeoCoordinate(latitude, longitude, site->NumberOr(2, 0, "an altitude"));
    } catch (const std::out_of_range& error) {
      site->Fail(error.what());
    }
  }
  for (const char* command : SiteGround::COMMANDS)
    for (const FileLine& line : scenario.Lines(command)) _ground->Read(line);
  for (const FileLine& line : scenario.Lines("walk")) {
    const double seconds = line.Number(0, "seconds from the start");
    if (!_waypoints.empty() && seconds <= _waypoints.back().Seconds)
      line.Fail("expected a later time than in the line before.");
    const Vector3 position(line.Number(1, "metres east"), HOLDING_HEIGHT, line.Number(2, "metres north"));
    _waypoints.push_back(
        {seconds,
         {position, static_cast<float>(line.Number(3, "a heading")), static_cast<float>(line.NumberOr(4, 0, "a pitch")),
          static_cast<float>(line.NumberOr(5, 0, "a roll"))}});
  }
  if (const FileLine* hand = scenario.Line("hand"))
    _handMovement = {static_cast<float>(hand->Number(0, "degrees that it leans")),
                     static_cast<float>(hand->NumberOr(1, 0, "degrees that it trembles")),
                     hand->NumberOr(2, 0, "seconds between looks at the feet")};
  if (_waypoints.empty()) _waypoints.push_back({0, {}});
}

TruePose SimulatedWalk::At(double seconds) const {
  const auto next = std::find_if(_waypoints.begin(), _waypoints.end(),
                                 [&](const Waypoint& point) { return point.Seconds > seconds; });
  if (next == _waypoints.begin()) return _waypoints.front().Pose;
  if (next == _waypoints.end()) return _waypoints.back().Pose;
  const Waypoint& last = *std::prev(next);
  return Interpolate(last.Pose, next->Pose, (seconds - last.Seconds) / (next->Seconds - last.Seconds));
}

double SimulatedWalk::ElapsedSeconds() const { return TrueClock().MonotonicSeconds() - _startSeconds; }

void SimulatedWalk::StorePose(const std::optional<TruePose>& placed) {
  const double now = ElapsedSeconds();
  // Removes poses that are too old for all sensors. Where the sky is covered, sensors repeat their last position.
  const double signalLostAt = SkyCoveredSince(now - MAX_SENSOR_DELAY).value_or(now);
  while (_poseHistory.size() > 1 && _poseHistory[1].Seconds < signalLostAt - MAX_SENSOR_DELAY) _poseHistory.pop_front();
  _poseHistory.push_back({now, placed});
}

// Returns the pose at this time. Between two poses that Place() has set in successive frames, it is interpolated.
TruePose SimulatedWalk::PoseWithoutHand(double seconds) const {
  constexpr double MAX_FRAME = 0.1;  // seconds
  const auto next = std::find_if(_poseHistory.rbegin(), _poseHistory.rend(), [&](const Change& change) {
                      return change.Seconds <= seconds;
                    }).base();
  if (next == _poseHistory.begin() || !std::prev(next)->Placed) return At(seconds);
  const Change& last = *std::prev(next);
  if (next == _poseHistory.end() || !next->Placed || next->Seconds - last.Seconds > MAX_FRAME) return *last.Placed;
  return Interpolate(*last.Placed, *next->Placed, (seconds - last.Seconds) / (next->Seconds - last.Seconds));
}

TruePose SimulatedWalk::WithHandMovement(TruePose pose, double seconds) const {
  constexpr double LEAN_HERTZ = 0.13, TREMBLE_HERTZ = 7.3;
  constexpr float FEET_DEGREES = 100;
  constexpr double LOOK_SECONDS = 4;  // to look down, and up again
  pose.RollDegrees += _handMovement.LeanDegrees * Oscillate(seconds, LEAN_HERTZ);
  pose.RollDegrees += _handMovement.TrembleDegrees * Oscillate(seconds, TREMBLE_HERTZ);
  pose.HeadingDegrees += _handMovement.TrembleDegrees * Oscillate(seconds + 1, TREMBLE_HERTZ);
  pose.PitchDegrees += _handMovement.TrembleDegrees * Oscillate(seconds + 2, TREMBLE_HERTZ);
  if (_handMovement.SecondsBetweenLooks <= 0) return pose;
  const double untilNext =
      _handMovement.SecondsBetweenLooks - std::fmod(std::max(seconds, 0.0), _handMovement.SecondsBetweenLooks);
  // 0: the camera looks in its usual direction. 1: it looks at the feet.
  const double lookRatio = std::clamp(2 - std::abs(untilNext - LOOK_SECONDS / 2), 0.0, 1.0);
  pose.PitchDegrees =
      glm::mix(pose.PitchDegrees, FEET_DEGREES, static_cast<float>(lookRatio * lookRatio * (3 - 2 * lookRatio)));
  return pose;
}

TruePose SimulatedWalk::Ago(double seconds) const {
  const double then = ElapsedSeconds() - seconds;
  return WithHandMovement(PoseWithoutHand(then), then);
}

void SimulatedWalk::CoverSky(bool isCovered) {
  const double now = ElapsedSeconds();
  if (!_coveredSkyPeriods.empty()) _coveredSkyPeriods.back().second = std::min(_coveredSkyPeriods.back().second, now);
  if (isCovered) _coveredSkyPeriods.emplace_back(now, std::numeric_limits<double>::infinity());
}

std::optional<double> SimulatedWalk::SkyCoveredSince(double seconds) const {
  for (const auto& [from, to] : _coveredSkyPeriods)
    if (from <= seconds && seconds < to) return from;
  return {};
}

void SimulatedWalk::LeaveReceivers(bool areLeft) {
  const double now = ElapsedSeconds();
  if (!_leftReceivers.empty()) _leftReceivers.back().EndSeconds = std::min(_leftReceivers.back().EndSeconds, now);
  if (areLeft) _leftReceivers.push_back({now, std::numeric_limits<double>::infinity(), Now()});
}

void SimulatedWalk::CarryReceivers(const TruePose& pose) {
  LeaveReceivers(true);
  _leftReceivers.back().Pose = pose;
}

TruePose SimulatedWalk::ReceiversAgo(double seconds) const {
  const double then = ElapsedSeconds() - seconds;
  for (const LeftReceivers& leftReceivers : _leftReceivers)
    if (leftReceivers.StartSeconds <= then && then < leftReceivers.EndSeconds) return leftReceivers.Pose;
  return Ago(seconds);
}

Vector3 SimulatedWalk::WithHeightAboveOrigin(const Vector3& position) const {
  return position + UP * static_cast<float>(_ground->HeightAt(position.x, position.z));
}

GeoCoordinate SimulatedWalk::ToGeo(const Vector3& position) const {
  const Geodetic location = GpsUtils::EnuToGeodetic({position.x, position.z, WithHeightAboveOrigin(position).y},
                                                    _siteOrigin.Latitude, _siteOrigin.Longitude, _siteOrigin.Altitude);
  return {location.Latitude, location.Longitude, location.Height};
}

}  // namespace plom
