// Where the phone truly is. All its sensors see this one walk, each with faults of its own.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "GeoCoordinate.h"
#include "Placement.h"
#include "Scenario.h"

namespace plom {

class SiteGround;

struct TruePose {
  Vector3 Position{0, 1.5f, 0};  // of the camera: metres east, above the ground, north of the site's origin
  float HeadingDegrees = 0;      // clockwise from north
  float PitchDegrees = 0;        // positive looks down

  Quaternion Rotation() const { return FromEuler({PitchDegrees, HeadingDegrees, 0}); }
};

class SimulatedWalk {
 public:
  explicit SimulatedWalk(const Scenario& scenario);

  // At a time of the walk, in seconds from its start; it stands still before and after.
  TruePose At(double seconds) const;
  // On the current clock, or where it was placed.
  TruePose Now() const;
  TruePose Ago(double seconds) const { return _placed ? *_placed : At(SecondsNow() - seconds); }
  double SecondsNow() const;

  // Takes the phone off the walk, and back on it.
  void Place(const TruePose& pose) { _placed = pose; }
  void Resume() { _placed.reset(); }

  const GeoCoordinate& Site() const { return _site; }  // the origin, with its height above the ellipsoid
  const SiteGround& Ground() const { return *_ground; }
  // A camera position with its height above the origin in place of that above the ground.
  Vector3 OverOrigin(const Vector3& position) const;
  // The place on the Earth of a camera position, with its height above the ellipsoid.
  GeoCoordinate ToGeo(const Vector3& position) const;

 private:
  struct Waypoint {
    double Seconds;
    TruePose Pose;
  };
  GeoCoordinate _site{51.5007, -0.1246, 46};
  std::shared_ptr<SiteGround> _ground;
  std::vector<Waypoint> _waypoints;
  std::optional<TruePose> _placed;
  double _start;
};

}  // namespace plom
