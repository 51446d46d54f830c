// The phone's true movement through the street. All sensors measure this walk, each with its own errors.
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
  // A positive pitch looks down. Beyond 90, the phone is over the user's feet, and its upper edge points back to the
  // user.
  float PitchDegrees = 0;
  float RollDegrees = 0;  // positive lifts the right edge

  Quaternion Rotation() const { return FromEuler({PitchDegrees, HeadingDegrees, RollDegrees}); }
};

class SimulatedWalk {
 public:
  explicit SimulatedWalk(const Scenario& scenario);

  // Returns the pose on the scenario's walk at this time, in seconds since the start. Before and after the walk, the
  // phone does not move.
  TruePose ScenarioPoseAt(double walkSeconds) const;
  // Returns the current pose. It includes the movements of the hand that holds the phone.
  TruePose CurrentPose() const { return PoseSecondsAgo(0); }
  TruePose PoseSecondsAgo(double seconds) const;
  // Returns the current pose without the movements of the hand. To move the phone, pass a changed copy to PlacePhone().
  TruePose CurrentSteadyPose() const { return SteadyPoseAt(ElapsedSeconds()); }
  double ElapsedSeconds() const;

  // PlacePhone() moves the phone, which then no longer follows the scenario's walk. ResumeScenarioWalk() moves the
  // phone to where this walk would be now, and follows it again.
  void PlacePhone(const TruePose& pose) { AddPoseChange(pose); }
  void ResumeScenarioWalk() { AddPoseChange(std::nullopt); }

  // Covers the sky, as a bridge does, or uncovers it. Below a covered sky, receivers get no signals.
  void SetSkyCovered(bool isCovered);
  // If the sky was covered at this time, returns since when, else std::nullopt. Both times are seconds since the walk's
  // start.
  std::optional<double> SkyCoveredSince(double walkSeconds) const;

  // The minimum error of all positions, as under trees or between tall houses. Receivers include it in the accuracy
  // that they report.
  double MinimumNoiseMetres = 0;

  // If true, the receivers outside the phone stay where they are, for example in the van. If false, the user carries
  // them again.
  void SetReceiversLeftBehind(bool areLeft);
  void MoveReceiversTo(const TruePose& pose);  // a colleague moves the receivers to this pose
  // Returns the pose that the receivers outside the phone had this many seconds ago. While the user carries the
  // receivers, they have the phone's pose.
  TruePose ReceiversPoseSecondsAgo(double seconds) const;

  const GeoCoordinate& SiteOrigin() const { return _siteOrigin; }  // the origin, with its height above the ellipsoid
  const SiteGround& Ground() const { return *_ground; }
  // Converts a camera position: its height above the ground becomes a height above the site's origin.
  Vector3 WithHeightAboveOrigin(const Vector3& position) const;
  // Returns the location of a camera position. Its altitude is above the ellipsoid.
  GeoCoordinate ToGeo(const Vector3& position) const;

 private:
  struct Waypoint {
    double WalkSeconds;
    TruePose Pose;
  };
  struct PoseChange {
    double WalkSeconds;
    std::optional<TruePose> PlacedPose;  // empty if the phone follows the scenario's walk
  };
  struct HandMovement {
    float LeanDegrees = 0, TrembleDegrees = 0;
    double SecondsBetweenLooks = 0;  // from one look at the feet to the next; 0: never
  };
  struct LeftBehindPeriod {
    double StartSeconds, EndSeconds;  // seconds since the walk's start
    TruePose ReceiversPose;
  };
  void AddPoseChange(const std::optional<TruePose>& placedPose);
  TruePose SteadyPoseAt(double walkSeconds) const;
  TruePose WithHandMovement(TruePose pose, double walkSeconds) const;

  GeoCoordinate _siteOrigin{51.5007, -0.1246, 46};
  std::shared_ptr<SiteGround> _ground;
  std::vector<Waypoint> _waypoints;
  std::deque<PoseChange> _poseHistory;                        // oldest first. Sensors with a delay need older poses
  std::vector<std::pair<double, double>> _coveredSkyPeriods;  // start and end, in seconds since the walk's start
  std::vector<LeftBehindPeriod> _leftBehindPeriods;
  HandMovement _handMovement;
  double _startedAt;  // monotonic seconds of the true clock
};

}  // namespace plom
