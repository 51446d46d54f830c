#include "SimulatedWalk.h"

#include "Clock.h"
#include "GpsUtils.h"
#include "SiteGround.h"

namespace plom {
namespace {

constexpr float HOLDING_HEIGHT = 1.5f;  // metres above the ground

float Turned(float from, float to, float share) { return from + std::remainder(to - from, 360.0f) * share; }

}  // namespace

SimulatedWalk::SimulatedWalk(const Scenario& scenario)
    : _ground(std::make_shared<SiteGround>()), _start(CurrentClock().MonotonicSeconds()) {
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
    _waypoints.push_back({seconds,
                          {position, static_cast<float>(line.Number(3, "a heading")),
                           static_cast<float>(line.NumberOr(4, 0, "a pitch"))}});
  }
  if (_waypoints.empty()) _waypoints.push_back({0, {}});
}

TruePose SimulatedWalk::At(double seconds) const {
  const auto next = std::find_if(_waypoints.begin(), _waypoints.end(),
                                 [&](const Waypoint& point) { return point.Seconds > seconds; });
  if (next == _waypoints.begin()) return _waypoints.front().Pose;
  if (next == _waypoints.end()) return _waypoints.back().Pose;
  const Waypoint& last = *std::prev(next);
  const auto share = static_cast<float>((seconds - last.Seconds) / (next->Seconds - last.Seconds));
  return {glm::mix(last.Pose.Position, next->Pose.Position, share),
          Turned(last.Pose.HeadingDegrees, next->Pose.HeadingDegrees, share),
          glm::mix(last.Pose.PitchDegrees, next->Pose.PitchDegrees, share)};
}

double SimulatedWalk::SecondsNow() const { return CurrentClock().MonotonicSeconds() - _start; }

TruePose SimulatedWalk::Now() const { return _placed ? *_placed : At(SecondsNow()); }

Vector3 SimulatedWalk::OverOrigin(const Vector3& position) const {
  return position + UP * static_cast<float>(_ground->HeightAt(position.x, position.z));
}

GeoCoordinate SimulatedWalk::ToGeo(const Vector3& position) const {
  const Geodetic place = GpsUtils::EnuToGeodetic({position.x, position.z, OverOrigin(position).y}, _site.Latitude,
                                                 _site.Longitude, _site.Altitude);
  return {place.Latitude, place.Longitude, place.Height};
}

}  // namespace plom
