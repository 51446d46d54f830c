/*
 * Judges how well the receiver's path and the tracked path agree over several lengths, and picks
 * the length whose angle can be trusted most. ComparePathsByLength() chooses the start nodes and
 * computes angle, errors and walking style for each section; SelectOptimalPath() then turns these
 * figures into rejection reasons and takes the accepted section with the smallest angle error. All
 * sections end at the newest node, where the track has already been shifted so that both paths
 * meet. The reasons remain in the states, so a caller can report why a section was not used.
 */
#include "DirectionUpdatePath.h"

#include <algorithm>
#include <cmath>

#include "DirectionDetectorMath.h"
#include "GpsUtils.h"
#include "Text.h"

namespace plom {
namespace {

// Degrees from one vector to another, anticlockwise. 0 if the length of a vector is 0.
double SignedAngleBetween(const Vector2d& from, const Vector2d& to) {
  return std::atan2(from.x * to.y - from.y * to.x, Vector2d::Dot(from, to)) * GpsUtils::RADIANS_TO_DEGREES;
}

Vector2d RotatedClockwise(const Vector2d& v, double degrees) {
  // Undoes a positive SignedAngleBetween(): (0, 1) turned by 90 degrees becomes (1, 0).
  const double sine = std::sin(degrees * GpsUtils::DEGREES_TO_RADIANS);
  const double cosine = std::cos(degrees * GpsUtils::DEGREES_TO_RADIANS);
  return {v.x * cosine + v.y * sine, v.y * cosine - v.x * sine};
}

template <class T>
std::vector<T> CopyFromIndex(const std::vector<T>& all, int firstIndex) {
  // Keeps the end of the list, so the newest element is included whatever the index.
  return {all.begin() + firstIndex, all.end()};
}

DirectionUpdateState ComparePathsFromIndex(const WalkedTrack& track, int firstIndex) {
  DirectionUpdateState state;
  state.LocalGnssPath = CopyFromIndex(track.Nodes, firstIndex);
  state.ScenePath = CopyFromIndex(track.ScenePath, firstIndex);
  state.SceneRotations = CopyFromIndex(track.CameraRotations, firstIndex);
  state.ScenePathAligned = CopyFromIndex(track.ScenePathAligned, firstIndex);
  std::vector<Vector2d> gnssPositions;
  for (const GnssPathNode& node : state.LocalGnssPath) gnssPositions.push_back(node.Position);

  // The angle comes from lines fitted to all points, so a single inaccurate fix at either end has
  // less influence than it would on a line between the end points.
  const auto [sceneStart, sceneEnd] =
      DirectionDetectorMath::GetEstimatedDirection(state.ScenePathAligned).DirectionSegment;
  const auto [gnssStart, gnssEnd] = DirectionDetectorMath::GetEstimatedDirection(gnssPositions).DirectionSegment;
  // Both vectors point backwards, from the end to the start. The angle between them is the same as
  // between the forward directions.
  state.ScenePathVector = sceneStart - sceneEnd;
  state.GnssPathVector = gnssStart - gnssEnd;
  // If the receiver saw a walk to the east and tracking one to the north, the angle is +90, and
  // turning the scene path clockwise by 90 makes it point east.
  state.Angle = SignedAngleBetween(state.GnssPathVector, state.ScenePathVector);

  // The newest point is the pivot. It already lies on the newest fix, so after the rotation any
  // remaining mismatch shows at the oldest point.
  const Vector2d newestScenePosition = state.ScenePathAligned.back();
  for (const Vector2d& point : state.ScenePathAligned)
    state.ScenePathRotated.push_back(newestScenePosition + RotatedClockwise(point - newestScenePosition, state.Angle));

  const Vector2d gnssOffset = gnssPositions.front() - gnssPositions.back();
  state.GnssDistance = gnssOffset.Magnitude();
  state.SceneDistance = (state.ScenePathAligned.front() - newestScenePosition).Magnitude();
  const double sumOfAccuracies =
      state.LocalGnssPath.front().HorizontalAccuracy + state.LocalGnssPath.back().HorizontalAccuracy;
  // Worst case in which the two end fixes are off to opposite sides. Accuracies of 0.05 m each
  // give 0.57 degrees over 10 m but 1.15 over 5 m, so short sections need better fixes.
  // GnssDistance is above 2 m here because of how the first node was chosen.
  state.AccuracyDegrees = std::atan(sumOfAccuracies / state.GnssDistance) * GpsUtils::RADIANS_TO_DEGREES;
  state.DistanceError = (gnssPositions.front() - state.ScenePathRotated.front()).Magnitude();
  // Compares the lines between the end points, whereas Angle came from fitted lines. The error is
  // near 0 if both paths are straight and grows if they bend differently.
  state.AngleError = std::abs(SignedAngleBetween(gnssOffset, state.ScenePathRotated.front() - newestScenePosition));

  state.RmsGnssPointsDistance = CalculateDistanceRms(gnssPositions);
  state.RmsScenePointsDistance = CalculateDistanceRms(state.ScenePathAligned);
  state.IsMoveWithoutUTurn = IsMoveWithoutUTurn(state.ScenePathAligned);
  state.FractionsOfStops = FractionOfStops(state.LocalGnssPath);
  // Uses the forward direction, unlike the vectors above, since it is compared with camera
  // headings. The shift of the aligned path does not change its direction.
  const double movementYaw = DirectionDetectorMath::GetEstimatedBearing(sceneStart, sceneEnd);
  state.FractionOfSideMoves =
      FractionOfSideMoves(static_cast<float>(movementYaw), CopyFromIndex(track.CameraHeadings, firstIndex));
  return state;
}

std::vector<std::string> FindRejectionReasons(const DirectionUpdateState& state, DirectionCorrectionSeverity severity) {
  // The angle limit applies to both AccuracyDegrees and AngleError.
  constexpr double MAX_ANGLE_ERROR = 1, MAX_DISTANCE_ERROR = 1;  // degrees, metres
  // Only a scene path that is too short is rejected here: for 10 m between the fixes, tracking
  // must have measured at least 7.5 m. The message below contains the number as text and must be
  // changed with it.
  constexpr double MIN_DISTANCE_RATIO = 0.75;
  constexpr double MAX_RMS_DISTANCE = 0.1;  // metres
  constexpr double STAY_THRESHOLD_FRACTION = 0.2, SIDE_MOVE_THRESHOLD_FRACTION = 0.3;

  std::vector<std::string> reasons;
  const auto addReasonIfAbove = [&](const char* name, double value, double limit, const char* unit) {
    if (value > limit) reasons.push_back(Format("{0} should be <= {1}{2}, current is {3}", name, limit, unit, value));
  };
  addReasonIfAbove("AccuracyDegrees", state.AccuracyDegrees, MAX_ANGLE_ERROR, "d");
  addReasonIfAbove("DistanceError", state.DistanceError, MAX_DISTANCE_ERROR, "m");
  addReasonIfAbove("AngleError", state.AngleError, MAX_ANGLE_ERROR, "d");
  if (state.SceneDistance < MIN_DISTANCE_RATIO * state.GnssDistance)
    reasons.push_back(
        Format("SceneDistance should be more then 0.75 * gnss distance, current scene distance {0}, current gnss "
               "distance {1}",
               state.SceneDistance, state.GnssDistance));
  // The remaining checks concern the manner of walking: straight, without turning back, with few
  // stops and with the camera facing along the path.
  if (severity == DirectionCorrectionSeverity::NotStrict) return reasons;

  // A missing value means fewer than three points. Straightness cannot be judged then, so a strict
  // check rejects the section.
  const auto addReasonIfCurved = [&](const char* name, std::optional<double> rms) {
    if (rms)
      addReasonIfAbove(name, *rms, MAX_RMS_DISTANCE, "m");
    else
      reasons.push_back(Format("{0} shouldn't be null", name));
  };
  addReasonIfCurved("RmsScenePointsDistance", state.RmsScenePointsDistance);
  addReasonIfCurved("RmsGnssPointsDistance", state.RmsGnssPointsDistance);
  if (!state.IsMoveWithoutUTurn) reasons.push_back("IsMoveWithoutUTurn should be true");
  const auto addReasonIfFractionAbove = [&](const char* name, double fraction, double limit) {
    if (fraction > limit) reasons.push_back(Format("{0} should be <= {1}", name, limit));
  };
  addReasonIfFractionAbove("FractionsOfStops", state.FractionsOfStops, STAY_THRESHOLD_FRACTION);
  addReasonIfFractionAbove("FractionOfSideMoves", state.FractionOfSideMoves, SIDE_MOVE_THRESHOLD_FRACTION);
  return reasons;
}

}  // namespace

std::vector<DirectionUpdatePath> ComparePathsByLength(const WalkedTrack& track) {
  std::vector<DirectionUpdatePath> paths;
  // Must stay in descending order: the search below takes the first length that a node exceeds.
  for (const int metres : {10, 7, 5, 3, 2}) paths.push_back({.Distance = metres});
  for (std::size_t i = 0; i < track.Nodes.size(); ++i) {
    const double distanceToNewestNode = (track.Nodes.back().Position - track.Nodes[i].Position).Magnitude();
    const auto path = std::find_if(paths.begin(), paths.end(),
                                   [&](const DirectionUpdatePath& p) { return distanceToNewestNode > p.Distance; });
    if (path == paths.end()) continue;
    // Later nodes overwrite earlier ones, so each length ends up with its newest matching node.
    // For distances 12, 11, 8, 6 and 0 m, length 10 starts at index 1, length 7 at 2 and length 5
    // at 3, while 3 and 2 find no node and are erased. The newest node has distance 0 and is never
    // chosen, so each section has at least two nodes.
    path->IndexOfFirstNode = static_cast<int>(i);
    path->Initialized = true;
  }
  std::erase_if(paths, [](const DirectionUpdatePath& path) { return !path.Initialized; });
  for (DirectionUpdatePath& path : paths) path.State = ComparePathsFromIndex(track, path.IndexOfFirstNode);
  return paths;
}

DirectionUpdatePath* SelectOptimalPath(std::vector<DirectionUpdatePath>& paths, DirectionCorrectionSeverity severity) {
  DirectionUpdatePath* bestPath = nullptr;
  for (DirectionUpdatePath& path : paths) {
    path.State.RejectionReasons = FindRejectionReasons(path.State, severity);
    // On equal errors the earlier entry wins, which is the longer section.
    if (path.State.RejectionReasons.empty() && (!bestPath || path.State.AngleError < bestPath->State.AngleError))
      bestPath = &path;
  }
  // Gives the accepted but beaten sections a reason too, so that an empty list marks just the
  // chosen one.
  for (DirectionUpdatePath& path : paths)
    if (&path != bestPath && path.State.RejectionReasons.empty())
      path.State.RejectionReasons.push_back("Other path has smaller angle error");
  // Null if each section was rejected. Otherwise it points into the caller's vector and becomes
  // invalid when that reallocates.
  return bestPath;
}

std::optional<double> CalculateDistanceRms(const std::vector<Vector2d>& path) {
  if (path.size() < 3) return std::nullopt;
  // The line joins the first and last points, which must differ, and is not a fitted one. The
  // points (0, 0), (5, 0.3), (10, 0) give 0.3 m, above the strict limit of 0.1.
  const Vector2d lineVector = path.back() - path.front();
  const auto [a, b, c] =
      DirectionDetectorMath::CanonicalToGeneralLine(path.front().x, path.front().y, lineVector.x, lineVector.y);
  double sumOfSquares = 0;
  // The two end points lie on the line by definition. They are left out of both the sum and the
  // divisor, as they would make the path look straighter.
  for (std::size_t i = 1; i + 1 < path.size(); ++i) {
    const double distance = (a * path[i].x + b * path[i].y + c) / std::hypot(a, b);
    sumOfSquares += distance * distance;
  }
  return std::sqrt(sumOfSquares / static_cast<double>(path.size() - 2));
}

bool IsMoveWithoutUTurn(const std::vector<Vector2d>& path) {
  const auto isNearerToStart = [&](const Vector2d& point, const Vector2d& next) {
    // Any step that brings the walker closer to the start counts, however small: distances of 0,
    // 1, 2 and 1.9 m fail, while equal distances pass.
    return (next - path.front()).Magnitude() < (point - path.front()).Magnitude();
  };
  return std::adjacent_find(path.begin(), path.end(), isNearerToStart) == path.end();
}

float FractionOfStops(const std::vector<GnssPathNode>& path) {
  constexpr double SPEED_THRESHOLD_METERS_PER_SECOND = 0.1;
  int stopCount = 0;
  for (std::size_t i = 1; i < path.size(); ++i) {
    const double metres = (path[i].Position - path[i - 1].Position).Magnitude();
    const double seconds = std::abs(SecondsBetween(path[i - 1].FixTime, path[i].FixTime));
    if (metres / seconds < SPEED_THRESHOLD_METERS_PER_SECOND) ++stopCount;  // no stop if the duration is 0
  }
  // Counts steps between nodes, hence size - 1, and needs at least two nodes. One slow step out of
  // four gives 0.25, above the strict limit of 0.2.
  return static_cast<float>(stopCount) / static_cast<float>(path.size() - 1);
}

float FractionOfSideMoves(float movementYaw, const std::vector<float>& headings) {
  constexpr float SIDE_MOVE_INDICATOR_DEGREES = 22.5f, HALF_TURN = 180, FULL_TURN = 360;
  const auto sideMoveCount = std::ranges::count_if(headings, [&](float heading) {
    // remainder() handles the jump at north: heading 350 and movement 10 differ by 20 degrees, not
    // 340.
    const float angle = std::abs(std::remainder(heading - movementYaw, FULL_TURN));
    // Walking backwards, near 180 degrees, is not a side move either, because the camera still
    // points along the path. A difference of 90 counts, 170 does not.
    return angle > SIDE_MOVE_INDICATOR_DEGREES && angle < HALF_TURN - SIDE_MOVE_INDICATOR_DEGREES;
  });
  return static_cast<float>(sideMoveCount) / static_cast<float>(headings.size());
}

}  // namespace plom
