// The phone's true pose. All its sensors measure this walk, each with its own errors.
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
  // Positive looks down. Beyond 90, the phone is over the user's feet, and its upper edge points back to the user.
  float PitchDegrees = 0;
  float RollDegrees = 0;  // positive lifts the right edge

  Quaternion Rotation() const { return FromEuler({PitchDegrees, HeadingDegrees, RollDegrees}); }
};

class SimulatedWalk {
 public:
  explicit SimulatedWalk(const Scenario& scenario);

  // Returns the pose on the scenario's walk at this time, in seconds since the start. Before and after the walk, the
  // phone does not move.
  TruePose At(double seconds) const;
  // Returns the current pose. It includes the movements of the hand that holds the phone.
  TruePose Now() const { return Ago(0); }
  TruePose Ago(double seconds) const;
  // Returns the current pose without the movements of the hand. Change it and pass it to Place().
  TruePose SteadyPose() const { return PoseWithoutHand(ElapsedSeconds()); }
  double ElapsedSeconds() const;

  // Place() moves the phone and stops the scenario's walk. Resume() returns to this walk.
  void Place(const TruePose& pose) { StorePose(pose); }
  void Resume() { StorePose(std::nullopt); }

  // Covers the sky, as a bridge does, or uncovers it. Below a covered sky, receivers get no signals.
  void CoverSky(bool isCovered);
  // If the sky was covered at this time, returns since when, else std::nullopt. Both times are in seconds of the walk.
  std::optional<double> SkyCoveredSince(double seconds) const;

  // The minimum error of all positions, as under trees or between tall houses. Receivers report it.
  double MinimumNoiseMetres = 0;

  // If true, the receivers outside the phone stay where they are, for example in the van. If false, the user carries
  // them again.
  void LeaveReceivers(bool areLeft);
  void CarryReceivers(const TruePose& pose);    // a colleague moves the receivers to this pose
  TruePose ReceiversAgo(double seconds) const;  // the receivers' pose: that of the phone while the user carries them

  const GeoCoordinate& Site() const { return _siteOrigin; }  // the origin, with its height above the ellipsoid
  const SiteGround& Ground() const { return *_ground; }
  // Converts a camera position: its height above the ground becomes a height above the site's origin.
  Vector3 WithHeightAboveOrigin(const Vector3& position) const;
  // Returns the location of a camera position. Its altitude is above the ellipsoid.
  GeoCoordinate ToGeo(const Vector3& position) const;

 private:
  struct Waypoint {
    double Seconds;
    TruePose Pose;
  };
  struct Change {
    double Seconds;
    std::optional<TruePose> Placed;  // std::nullopt: on the scenario's walk
  };
  struct Hand {
    float LeanDegrees = 0, TrembleDegrees = 0;
    double SecondsBetweenLooks = 0;  // from one look at the feet to the next; 0: never
  };
  struct LeftReceivers {
    double StartSeconds, EndSeconds;  // of the walk
    TruePose Pose;
  };
  void StorePose(const std::optional<TruePose>& placed);
  TruePose PoseWithoutHand(double seconds) const;
  TruePose WithHandMovement(TruePose pose, double seconds) const;

  GeoCoordinate _siteOrigin{51.5007, -0.1246, 46};
  std::shared_ptr<SiteGround> _ground;
  std::vector<Waypoint> _waypoints;
  std::deque<Change> _poseHistory;                            // oldest first. Slow sensors need older poses
  std::vector<std::pair<double, double>> _coveredSkyPeriods;  // start and end, in seconds of the walk
  std::vector<LeftReceivers> _leftReceivers;
  Hand _handMovement;
  double _startSeconds;
};

}  // namespace plom
