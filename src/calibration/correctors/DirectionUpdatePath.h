// Compares the last part of a walk as measured by the receiver and by the camera: the angle between the two paths, and
// whether it is reliable.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "ApplicationOptions.h"
#include "DateTime.h"
#include "DebugState.h"
#include "Placement.h"
#include "Vector2dConverter.h"

namespace plom {

struct GnssPathNode {
  double HorizontalAccuracy = 0;  // metres
  Vector2d Position;              // metres east and north of the newest node
  UtcTime FixTime;                // network time
  double Latitude = 0;
  double Longitude = 0;
  std::optional<double> Altitude;
  bool IsTrusted = false;
};
PLOM_DESCRIBE(GnssPathNode, HorizontalAccuracy, Position, FixTime, Latitude, Longitude, Altitude, IsTrusted)

// In metres and degrees. Scene points are x and z in the world. GnssPathVector and ScenePathVector point from the
// newest end of the fitted line to its oldest end.
struct DirectionUpdateState {
  double Angle = 0;            // from the receiver's path to the camera's, anticlockwise
  double AccuracyDegrees = 0;  // possible error in the direction of the receiver's path
  double DistanceError = 0;    // distance between the oldest points of both paths, after the rotation by Angle
  double AngleError = 0;       // angle between both paths from end to end, after the rotation by Angle
  std::vector<GnssPathNode> LocalGnssPath;
  std::vector<Vector2d> ScenePath;         // positions of the antenna
  std::vector<Vector3> SceneRotations;     // Euler angles of the camera
  std::vector<Vector2d> ScenePathAligned;  // ScenePath, moved so that its newest point is that of LocalGnssPath
  std::vector<Vector2d> ScenePathRotated;  // ScenePathAligned, rotated by Angle
  Vector2d GnssPathVector;
  Vector2d ScenePathVector;
  double GnssDistance = 0;  // distance between the two ends of the path
  double SceneDistance = 0;
  std::optional<double> RmsGnssPointsDistance;  // result of CalculateDistanceRms()
  std::optional<double> RmsScenePointsDistance;
  bool IsMoveWithoutUTurn = false;
  float FractionsOfStops = 0;
  float FractionOfSideMoves = 0;
  std::vector<std::string> RejectionReasons;
};
PLOM_DESCRIBE(DirectionUpdateState, Angle, AccuracyDegrees, DistanceError, AngleError, LocalGnssPath, ScenePath,
              SceneRotations, ScenePathAligned, ScenePathRotated, GnssPathVector, ScenePathVector, GnssDistance,
              SceneDistance, RmsGnssPointsDistance, RmsScenePointsDistance, IsMoveWithoutUTurn, FractionsOfStops,
              FractionOfSideMoves, RejectionReasons)

struct DirectionUpdatePath {
  int Distance = 0;          // approximate length of this part of the walk, in metres
  bool Initialized = false;  // true if the walk is long enough for this part
  bool Applied = false;
  int IndexOfFirstNode = 0;
  DirectionUpdateState State;
};
PLOM_DESCRIBE(DirectionUpdatePath, Distance, Initialized, Applied, IndexOfFirstNode, State)

// A complete walk: the fixes, and the camera's pose at the time of each fix. ScenePathAligned is ScenePath, moved so
// that its newest point is at the newest node.
struct WalkedTrack {
  std::vector<GnssPathNode> Nodes;
  std::vector<Vector2d> ScenePath;       // positions of the antenna
  std::vector<Vector3> CameraRotations;  // Euler angles of the camera
  std::vector<float> CameraHeadings;
  std::vector<Vector2d> ScenePathAligned;
};

// Compares both paths over the last part of the walk, in up to five lengths: just over 10, 7, 5, 3 and 2 metres.
std::vector<DirectionUpdatePath> ComparePathsByLength(const WalkedTrack& track);

// Returns the reliable path with the smallest angle error, or null. Stores in all other paths why they were rejected.
DirectionUpdatePath* SelectOptimalPath(std::vector<DirectionUpdatePath>& paths, DirectionCorrectionSeverity severity);

// Returns the root mean square distance of the points from the line between the path's ends. Empty for fewer than three
// points.
std::optional<double> CalculateDistanceRms(const std::vector<Vector2d>& path);
// True if no point is nearer to the start than the previous point.
bool IsMoveWithoutUTurn(const std::vector<Vector2d>& path);
float FractionOfStops(const std::vector<GnssPathNode>& path);  // ratio of steps that are slower than 0.1 m/s
// The ratio of headings that point to the side of the path. Looking backwards does not count.
float FractionOfSideMoves(float movementYaw, const std::vector<float>& headings);

}  // namespace plom
