#include "SimulatedWalk.h"

#include <limits>
#include <numbers>

#include "GpsUtils.h"
#include "PhoneClock.h"
#include "SiteGround.h"

namespace plom {
namespace {

constexpr float HOLDING_HEIGHT = 1.5f;  // metres above the ground

constexpr double REMEMBERED_SECONDS = 10;  // no sensor is later

// Swings about 0 between -1 and 1, so many times a second, never quite alike.
float Swing(double seconds, double perSecond) {
  const double angle = 2 * std::numbers::pi * perSecond * seconds;
  return static_cast<float>(0.6 * std::sin(angle) + 0.4 * std::sin(1.618 * angle + 1));
}

float Turned(float from, float to, float share) { return from + std::remainder(to - from, 360.0f) * share; }

TruePose Between(const TruePose& from, const TruePose& to, double share) {
  const auto part = static_cast<float>(share);
  return {glm::mix(from.Position, to.Position, part), Turned(from.HeadingDegrees, to.HeadingDegrees, part),
          glm::mix(from.PitchDegrees, to.PitchDegrees, part), glm::mix(from.RollDegrees, to.RollDegrees, part)};
}

}  // namespace

SimulatedWalk::SimulatedWalk(const Scenario& scenario)
    : _ground(std::make_shared<SiteGround>()), _start(TrueClock().MonotonicSeconds()) {
  if (const FileLine* site = scenario.Line("site")) {
    const double latitude = site->Number(0, "a latitude"), longitude = site->Number(1, "a longitude");
    try {
      _site = GeoCoordinate(latitude, longitude, site->NumberOr(2, 0, "an altitude"));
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
    _hand = {static_cast<float>(hand->Number(0, "degrees that it leans")),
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
  return Between(last.Pose, next->Pose, (seconds - last.Seconds) / (next->Seconds - last.Seconds));
}

double SimulatedWalk::ElapsedSeconds() const { return TrueClock().MonotonicSeconds() - _start; }

void SimulatedWalk::Remember(const std::optional<TruePose>& placed) {
  const double now = ElapsedSeconds();
  const double heard = SkyCoveredSince(now - REMEMBERED_SECONDS).value_or(now);  // the phone repeats that place
  while (_changes.size() > 1 && _changes[1].Seconds < heard - REMEMBERED_SECONDS) _changes.pop_front();
  _changes.push_back({now, placed});
}

// Who is placed anew with each frame has moved on between them.
TruePose SimulatedWalk::HeldAt(double seconds) const {
  constexpr double LONGEST_FRAME = 0.1;  // seconds
  const auto next = std::find_if(_changes.rbegin(), _changes.rend(), [&](const Change& change) {
                      return change.Seconds <= seconds;
                    }).base();
  if (next == _changes.begin() || !std::prev(next)->Placed) return At(seconds);
  const Change& last = *std::prev(next);
  if (next == _changes.end() || !next->Placed || next->Seconds - last.Seconds > LONGEST_FRAME) return *last.Placed;
  return Between(*last.Placed, *next->Placed, (seconds - last.Seconds) / (next->Seconds - last.Seconds));
}

TruePose SimulatedWalk::InHand(TruePose pose, double seconds) const {
  constexpr double LEANS_A_SECOND = 0.13, TREMBLES_A_SECOND = 7.3;
  constexpr float FEET_DEGREES = 100;
  constexpr double LOOK_SECONDS = 4;  // down, there, and up again
  pose.RollDegrees += _hand.LeanDegrees * Swing(seconds, LEANS_A_SECOND);
  pose.RollDegrees += _hand.TrembleDegrees * Swing(seconds, TREMBLES_A_SECOND);
  pose.HeadingDegrees += _hand.TrembleDegrees * Swing(seconds + 1, TREMBLES_A_SECOND);
  pose.PitchDegrees += _hand.TrembleDegrees * Swing(seconds + 2, TREMBLES_A_SECOND);
  if (_hand.SecondsToFeet <= 0) return pose;
  const double untilNext = _hand.SecondsToFeet - std::fmod(std::max(seconds, 0.0), _hand.SecondsToFeet);
  const double way = std::clamp(2 - std::abs(untilNext - LOOK_SECONDS / 2), 0.0, 1.0);  // 0 up, 1 down
  pose.PitchDegrees = glm::mix(pose.PitchDegrees, FEET_DEGREES, static_cast<float>(way * way * (3 - 2 * way)));
  return pose;
}

TruePose SimulatedWalk::Ago(double seconds) const {
  const double then = ElapsedSeconds() - seconds;
  return InHand(HeldAt(then), then);
}

void SimulatedWalk::CoverSky(bool isCovered) {
  const double now = ElapsedSeconds();
  if (!_skyCovered.empty()) _skyCovered.back().second = std::min(_skyCovered.back().second, now);
  if (isCovered) _skyCovered.emplace_back(now, std::numeric_limits<double>::infinity());
}

std::optional<double> SimulatedWalk::SkyCoveredSince(double seconds) const {
  for (const auto& [from, to] : _skyCovered)
    if (from <= seconds && seconds < to) return from;
  return {};
}

void SimulatedWalk::LeaveReceivers(bool areLeft) {
  const double now = ElapsedSeconds();
  if (!_receiversLeft.empty()) _receiversLeft.back().To = std::min(_receiversLeft.back().To, now);
  if (areLeft) _receiversLeft.push_back({now, std::numeric_limits<double>::infinity(), Now()});
}

void SimulatedWalk::CarryReceivers(const TruePose& pose) {
  LeaveReceivers(true);
  _receiversLeft.back().Pose = pose;
}

TruePose SimulatedWalk::ReceiversAgo(double seconds) const {
  const double then = ElapsedSeconds() - seconds;
  for (const Rest& rest : _receiversLeft)
    if (rest.From <= then && then < rest.To) return rest.Pose;
  return Ago(seconds);
}

Vector3 SimulatedWalk::WithHeightAboveOrigin(const Vector3& position) const {
  return position + UP * static_cast<float>(_ground->HeightAt(position.x, position.z));
}

GeoCoordinate SimulatedWalk::ToGeo(const Vector3& position) const {
  const Geodetic place = GpsUtils::EnuToGeodetic({position.x, position.z, WithHeightAboveOrigin(position).y},
                                                 _site.Latitude, _site.Longitude, _site.Altitude);
  return {place.Latitude, place.Longitude, place.Height};
}

}  // namespace plom
