// Where the phone truly is. All its sensors see this one walk, each with faults of its own.
#pragma once

#include <deque>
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
  float PitchDegrees = 0;  // positive looks down; beyond 90 the phone is over the user's feet, its top towards him
  float RollDegrees = 0;   // positive lifts its right edge

  Quaternion Rotation() const { return FromEuler({PitchDegrees, HeadingDegrees, RollDegrees}); }
};

class SimulatedWalk {
 public:
  explicit SimulatedWalk(const Scenario& scenario);

  // At a time of the walk, in seconds from its start; it stands still before and after.
  TruePose At(double seconds) const;
  // On the current clock, or where it was placed; with what the hand that holds it does.
  TruePose Now() const { return Ago(0); }
  TruePose Ago(double seconds) const;
  // The same as an ideal hand would hold it: to place it anew from there.
  TruePose Held() const { return HeldAt(ElapsedSeconds()); }
  double ElapsedSeconds() const;

  // Takes the phone off the walk, and back on it.
  void Place(const TruePose& pose) { Remember(pose); }
  void Resume() { Remember(std::nullopt); }

  // As under a bridge: no receiver hears a satellite until it is uncovered.
  void CoverSky(bool isCovered);
  // Since when it was covered then, in seconds of the walk; none if it was open.
  std::optional<double> SkyCoveredSince(double seconds) const;

  // As under trees or between high houses: all positions err by at least so many metres, and say so.
  double MinimumNoiseMetres = 0;

  // As in the van: the receivers outside the phone stay where they are, until he takes them up where he is by then.
  void LeaveReceivers(bool areLeft);
  void CarryReceivers(const TruePose& pose);    // a colleague does, there
  TruePose ReceiversAgo(double seconds) const;  // the phone's as long as he has them with him

  const GeoCoordinate& Site() const { return _site; }  // the origin, with its height above the ellipsoid
  const SiteGround& Ground() const { return *_ground; }
  // A camera position with its height above the origin in place of that above the ground.
  Vector3 WithHeightAboveOrigin(const Vector3& position) const;
  // The place on the Earth of a camera position, with its height above the ellipsoid.
  GeoCoordinate ToGeo(const Vector3& position) const;

 private:
  struct Waypoint {
    double Seconds;
    TruePose Pose;
  };
  struct Change {
    double Seconds;
    std::optional<TruePose> Placed;  // none: on the walk
  };
  struct Hand {
    float LeanDegrees = 0, TrembleDegrees = 0;
    double SecondsToFeet = 0;  // between two looks at them; 0: never
  };
  struct Rest {
    double From, To;  // seconds of the walk
    TruePose Pose;
  };
  void Remember(const std::optional<TruePose>& placed);
  TruePose HeldAt(double seconds) const;
  TruePose InHand(TruePose pose, double seconds) const;

  GeoCoordinate _site{51.5007, -0.1246, 46};
  std::shared_ptr<SiteGround> _ground;
  std::vector<Waypoint> _waypoints;
  std::deque<Change> _changes;                         // oldest first; sensors that are late still tell of where it was
  std::vector<std::pair<double, double>> _skyCovered;  // from second to second
  std::vector<Rest> _receiversLeft;
  Hand _hand;
  double _start;
};

}  // namespace plom
