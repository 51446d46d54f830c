// The newest stretch of a walk, as the receiver and as the camera saw it: by which angle they differ, and whether that
// can be relied on.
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

// Metres and degrees. Scene points are x and z; the vectors lead from the newest end of the lines back to the first.
struct DirectionUpdateState {
  double Angle = 0;            // from the receiver's direction to the camera's, against the clock
  double AccuracyDegrees = 0;  // how far the receiver's errors can turn its direction
  double DistanceError = 0;    // between both first points, once the camera's track is turned
  double AngleError = 0;       // between the straight ways from end to end, then
  std::vector<GnssPathNode> LocalGnssPath;
  std::vector<Vector2d> ScenePath;         // of the antenna
  std::vector<Vector3> SceneRotations;     // of the camera, Euler
  std::vector<Vector2d> ScenePathAligned;  // moved onto the newest node
  std::vector<Vector2d> ScenePathRotated;  // and turned by the angle
  Vector2d GnssPathVector;
  Vector2d ScenePathVector;
  double GnssDistance = 0;  // from end to end
  double SceneDistance = 0;
  std::optional<double> RmsGnssPointsDistance;  // from the straight way; none for two points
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
  int Distance = 0;          // metres that it is longer than
  bool Initialized = false;  // there is such a stretch
  bool Applied = false;
  int IndexOfFirstNode = 0;
  DirectionUpdateState State;
};
PLOM_DESCRIBE(DirectionUpdatePath, Distance, Initialized, Applied, IndexOfFirstNode, State)

// A whole walk: the nodes, and for each where the camera was. The newest scene point lies on the newest node.
struct WalkedTrack {
  std::vector<GnssPathNode> Nodes;
  std::vector<Vector2d> Scene;
  std::vector<Vector3> Rotations;  // of the camera, Euler
  std::vector<float> Headings;
  std::vector<Vector2d> SceneAligned;
};

// The newest stretches longer than 10, 7, 5, 3 and 2 metres, measured.
std::vector<DirectionUpdatePath> FindPaths(const WalkedTrack& track);

// The one with the smallest angle error that breaks no rule, or none. Notes why the others were not taken.
DirectionUpdatePath* SelectOptimalPath(std::vector<DirectionUpdatePath>& paths, DirectionCorrectionSeverity severity);

// None for fewer than three points.
std::optional<double> CalculateDistanceRms(const std::vector<Vector2d>& path);
// No point lies nearer to the start than the one before.
bool IsMoveWithoutUTurn(const std::vector<Vector2d>& path);
float FractionOfStops(const std::vector<GnssPathNode>& path);
// How often the user faced to the side of the way; looking back is none.
float FractionOfSideMoves(float movementYaw, const std::vector<float>& headings);

}  // namespace plom
