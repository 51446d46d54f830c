/*
 * Keeps a short history of fixes and, when an attempt is due, turns the scene so that the tracked
 * walk points the same way as the walk seen by the receiver. Update() fills the history; Correct()
 * copies it, pairs each fix with the camera's pose at that time, lets ComparePathsByLength() and
 * SelectOptimalPath() judge sections of different length, and applies the angle of the best one.
 * The record of the last attempt controls when the next one may run. Fix times and the start of
 * the history are in network time, while intervals between attempts and reports use the monotonic
 * clock.
 */
#include "DirectionCorrector.h"

#include "Clock.h"
#include "Constants.h"
#include "GnssDataExtensions.h"
#include "GpsUtils.h"
#include "LogManager.h"
#include "MovementDetector.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "Telemetry.h"
#include "ThrowIfEmpty.h"
#include "TrackingWatch.h"
#include "VectorExtensions.h"

namespace plom {

// For telemetry: the times at which the steps of an attempt to correct the heading were done.
struct DirectionUpdateStages {
  // The fields are in the order in which they are filled. ScenePathValuesCreated and
  // PathCountNormalized get the same time, because pairing already makes the lists equally long.
  UtcTime GnssPathCreatedTime, ScenePathValuesCreated, PathCountNormalized, PathAligned, PathProcessed;
};
PLOM_DESCRIBE(DirectionUpdateStages, GnssPathCreatedTime, ScenePathValuesCreated, PathCountNormalized, PathAligned,
              PathProcessed)

namespace {

// Counted back from the current network time, not from the newest fix.
constexpr double GNSS_PATH_TIME_LIMIT_SECONDS = 15;
constexpr float DIRECTION_UPDATE_THRESHOLD_METERS = 1;

UtcTime Now() { return CurrentClock().UtcNow(); }

// Sets each node's position in metres east and north of the newest node. Rounds to float, like positions in the scene.
void SetLocalPositions(std::vector<GnssPathNode>& nodes) {
  // The list must not be empty. The newest fix becomes the origin even if no camera pose is found
  // for it later.
  const GnssPathNode& newestNode = nodes.back();
  const EnuFrame enuFrame(newestNode.Latitude, newestNode.Longitude, newestNode.Altitude.value_or(0));
  for (GnssPathNode& node : nodes) {
    const Enu offset = enuFrame.FromGeodetic(node.Latitude, node.Longitude, node.Altitude.value_or(0));
    node.Position = {static_cast<float>(offset.East), static_cast<float>(offset.North)};
  }
}

// Pairs each fix with the camera's pose at its time. Leaves out fixes for which the pose is unknown.
WalkedTrack PairWithCameraPoses(std::vector<GnssPathNode> nodes, const ITimeMachine& timeMachine,
                                const IAntennaOffsetDetector& antennaOffsetDetector,
                                DirectionUpdateStages& stageTimes) {
  // Works on the by-value copy, so the nodes in _gnssPath keep an unset Position. The origin moves
  // with each new fix, so positions are computed afresh for each attempt.
  SetLocalPositions(nodes);
  stageTimes.GnssPathCreatedTime = Now();
  WalkedTrack walkedTrack;
  for (const GnssPathNode& node : nodes) {
    const auto cameraPose = timeMachine.GetPositionAndRotationAtTime(node.FixTime);
    // Skips the fix in all lists at once. Index i must mean the same fix in each list of the
    // track, because later steps cut them all at a common index.
    if (!cameraPose) continue;
    walkedTrack.Nodes.push_back(node);
    // Moves the camera's position to that of the antenna, using the heading at that time, so that
    // both paths describe the same point.
    walkedTrack.ScenePath.push_back(
        antennaOffsetDetector.ApplyOffsetToTheDevice(ToVector2d(cameraPose->Position), cameraPose->Heading));
    walkedTrack.CameraRotations.push_back(cameraPose->Rotation);
    walkedTrack.CameraHeadings.push_back(cameraPose->Heading);
  }
  stageTimes.ScenePathValuesCreated = stageTimes.PathCountNormalized = Now();
  if (walkedTrack.Nodes.empty()) return walkedTrack;
  // Shifts the scene path so that its newest point falls on the newest paired fix. If that fix is
  // at (0, 0) and the scene point at (4, 7), each point moves by (-4, -7). Directions stay as they
  // were; only a rotation is left to find.
  const Vector2d alignmentShift = walkedTrack.Nodes.back().Position - walkedTrack.ScenePath.back();
  for (const Vector2d& point : walkedTrack.ScenePath) walkedTrack.ScenePathAligned.push_back(point + alignmentShift);
  stageTimes.PathAligned = Now();
  return walkedTrack;
}

}  // namespace

DirectionCorrector::DirectionCorrector(INtpProvider* ntpProvider, std::shared_ptr<ITimeMachine> timeMachine,
                                       ISceneReferenceFrame* sceneManager,
                                       std::shared_ptr<IAntennaOffsetDetector> antennaOffsetDetector)
    : _ntpProvider(ntpProvider),
      _timeMachine(std::move(timeMachine)),
      _sceneManager(sceneManager),
      _antennaOffsetDetector(std::move(antennaOffsetDetector)),
      _camera(&MainCamera()),
      _log(LogManager::GetLogger<DirectionCorrector>()) {
  // Checks the members and not the arguments, since the two shared pointers have been moved out of
  // theirs.
  ThrowIfEmpty(_ntpProvider, "ntpProvider");
  ThrowIfEmpty(_timeMachine, "timeMachine");
  ThrowIfEmpty(_sceneManager, "sceneManager");
  ThrowIfEmpty(_antennaOffsetDetector, "antennaOffsetDetector");
}

void DirectionCorrector::Update(const GnssData& gnssData) {
  const UtcTime now = _ntpProvider->ToNetworkTime(Now()), fixTime = EstimateFixTime(gnssData, *_ntpProvider);
  // Applied to the origin at heading 0, the detector returns the bare offset, which can be
  // compared with the last one.
  const Vector2d antennaOffset = _antennaOffsetDetector->ApplyOffsetToTheDevice({}, 0);
  // Stores the new offset and compares the old one with it. The history restarts after a change,
  // as its fixes belong to another antenna position.
  if (!antennaOffset.Equals(std::exchange(_antennaOffset, antennaOffset))) ResetGnssPath();
  // A fix can arrive after a reset although it was measured before it. This also drops the current
  // fix if the line above has just restarted the history and the fix is older than that moment.
  if (fixTime < _pathStartTime) return;
  _gnssPath.push_back({.HorizontalAccuracy = gnssData.MetaInfo.HorizontalAccuracyOrStub(),
                       .FixTime = fixTime,
                       .Latitude = gnssData.Latitude,
                       .Longitude = gnssData.Longitude,
                       .Altitude = gnssData.Altitude,
                       .IsTrusted = gnssData.MetaInfo.IsTrusted});
  // The loop leaves at least one node, so the fix just added stays even if it arrived more than 15
  // s late.
  const UtcTime oldestFixTime = AddSeconds(now, -GNSS_PATH_TIME_LIMIT_SECONDS);
  while (_gnssPath.size() > 1 && _gnssPath.front().FixTime < oldestFixTime) _gnssPath.pop_front();
}

void DirectionCorrector::ResetGnssPath() {
  _gnssPath.clear();
  _pathStartTime = _ntpProvider->ToNetworkTime(Now());
}

bool DirectionCorrector::IsAttemptDue(float timing, float successTiming, bool isDistanceThresholdEnabled) const {
  // With timing 2 and successTiming 10, the next attempt comes more than 2 s after a failure but
  // more than 10 s after a success. The initial record lies infinitely far back in time and space,
  // so the first attempt is due at once.
  const float interval = _lastCorrectionAttempt.HasRotatedScene ? successTiming : timing;
  return CurrentClock().MonotonicSeconds() > _lastCorrectionAttempt.AttemptedAt + interval ||
         (isDistanceThresholdEnabled && glm::distance(_camera->Position(), _lastCorrectionAttempt.CameraPosition) >
                                            DIRECTION_UPDATE_THRESHOLD_METERS);
}

void DirectionCorrector::Correct(const GnssData& gnssData, float timing, float successTiming,
                                 bool isDistanceThresholdEnabled, DirectionCorrectionMode mode,
                                 DirectionCorrectionSeverity severity) {
  if (!gnssData.IsValid()) return;
  const UtcTime processingStartTime = Now();
  // Returns from here down to the check of the paired nodes do not count as attempts:
  // _lastCorrectionAttempt stays unchanged, and the next call may try again immediately.
  if (!IsAttemptDue(timing, successTiming, isDistanceThresholdEnabled) || _gnssPath.size() < 2) return;
  const Vector3 cameraPosition = _camera->Position();
  if (!MovementDetector::IsDirectionStable(gnssData, _camera->Heading(), *_log, *_ntpProvider, *_timeMachine)) return;
  if (mode == DirectionCorrectionMode::Move &&
      MovementDetector::IsUserStay(gnssData, SingletonOf<TrackingWatch>().PositionWithoutJumps(), *_log, *_ntpProvider,
                                   *_timeMachine))
    return;

  _log->LogInfoFormat("Direction update is called, gnss path nodes {0}", _gnssPath.size());
  DirectionUpdateStages stageTimes;
  const WalkedTrack walkedTrack =
      PairWithCameraPoses({_gnssPath.begin(), _gnssPath.end()}, *_timeMachine, *_antennaOffsetDetector, stageTimes);
  // Fixes without a camera pose were left out, so fewer than two can remain although the history
  // had enough. A direction needs two points.
  if (walkedTrack.Nodes.size() < 2)
    return _log->LogInfo("Direction correction can't be continued, since we don't have enough gnss/scene points.");
  std::vector<DirectionUpdatePath> pathCandidates = ComparePathsByLength(walkedTrack);
  stageTimes.PathProcessed = Now();

  // Points into pathCandidates, so that vector must not grow or shrink while bestPath is in use.
  DirectionUpdatePath* const bestPath = SelectOptimalPath(pathCandidates, severity);
  // Recorded for failures too, so that they also start an interval. The previous record is kept
  // for the report below. An accepted path counts as a success even if the scene turns by 0
  // degrees.
  const CorrectionAttempt previousAttempt = std::exchange(
      _lastCorrectionAttempt, {cameraPosition, CurrentClock().MonotonicSeconds(), Now(), bestPath != nullptr});
  float sceneRotation = 0;
  if (bestPath) {
    bestPath->Applied = true;
    sceneRotation = RotateScene(static_cast<float>(bestPath->State.Angle));
    // Must follow RotateScene(), since it reads the root's new yaw. A camera heading of 90 with a
    // root yaw of -25 gives 115 degrees.
    DirectionCorrected.Invoke(_camera->Heading() - _sceneManager->GetSceneRootRotation(), gnssData);
    _log->LogInfoFormat("Direction updated to {0} degrees, accuracy {1} degrees, distance error {2}",
                        bestPath->State.Angle, bestPath->State.AccuracyDegrees, bestPath->State.DistanceError);
  }

  // Failed attempts, and rotations below one degree, are reported only every 30 s: a report contains the paths, up to
  // 200 KB, and there may be an attempt for each metre.
  constexpr float MIN_REPORTED_DEGREES = 1;
  constexpr double MIN_REPORT_INTERVAL = 30;  // seconds
  // Without an accepted path sceneRotation is still 0, so failures fall under this limit as well.
  // The first report always passes, because _lastTelemetryAt starts at minus infinity.
  if (std::abs(sceneRotation) < MIN_REPORTED_DEGREES &&
      CurrentClock().MonotonicSeconds() < _lastTelemetryAt + MIN_REPORT_INTERVAL)
    return;
  _lastTelemetryAt = CurrentClock().MonotonicSeconds();
  constexpr std::string_view TIME_FORMAT = "MM/dd/yyyy HH:mm:ss.fff";
  Telemetry::Instance().Send(Constants::TelemetryEvents::WALK_DIRECTION_UPDATE_STATE,
                             {{"StartProcessingTime", FormatTime(processingStartTime, TIME_FORMAT)},
                              {"EndProcessingTime", FormatTime(Now(), TIME_FORMAT)},
                              {"DebugInfo", ToJson(stageTimes)},
                              {"LastDirectionUpdateTime", FormatTime(previousAttempt.Time, TIME_FORMAT)},
                              {"LastDirectionUpdateCoordinates", ToJson(ToVector2d(previousAttempt.CameraPosition))},
                              {"CurrentSceneCoordinates", ToJson(ToVector2d(cameraPosition))},
                              {"HasApplied", bestPath ? "True" : "False"},
                              {"Paths", ToJson(pathCandidates)},
                              {"Mode", std::to_string(static_cast<int>(mode))},
                              {"Severity", std::to_string(static_cast<int>(severity))}});
}

// Rotates the scene round the camera, so that the yaw of its root is -angle. Then the paths of receiver and camera have
// the same direction.
float DirectionCorrector::RotateScene(float angle) {
  // The angle is absolute, not an addition to earlier corrections: with the root at 10 and an
  // angle of 25 the scene turns by -35, and a second call with 25 turns it by 0. remainder() picks
  // the shorter way round, so -345 becomes 15.
  const float rotation = std::remainder(-angle - _sceneManager->GetSceneRootRotation(), 360.0f);
  _sceneManager->RotateSceneRootAround(_camera->Position(), UP, rotation);
  return rotation;
}

}  // namespace plom
