#include "HeightCorrectors.h"

#include "LogManager.h"
#include "SceneExtensions.h"
#include "Task.h"
#include "ThrowIfEmpty.h"
#include "VectorExtensions.h"

namespace plom {
namespace {

class LiftHost : public Component {};

constexpr std::ptrdiff_t SEARCH_DIRECTION_COUNT = 8, MAJORITY_COUNT = 5;  // a majority needs 5 of the 8 directions
constexpr float LEVEL_TOLERANCE = 0.2f;                                   // metres; the ground may be uneven

bool IsSameLevel(float a, float b) { return std::abs(a - b) <= LEVEL_TOLERANCE; }

// Returns how high the user holds the phone above the feet. If the floor is more than 1.9 m below the phone, it is the
// floor of a trench in front of the user. Then, returns the usual height.
float EstimateHeldHeight(float heightAboveFloor) {
  constexpr float MAX_HELD_HEIGHT = 1.9f, USUAL_HELD_HEIGHT = 1.5f;
  return heightAboveFloor > MAX_HELD_HEIGHT ? USUAL_HELD_HEIGHT : heightAboveFloor;
}

std::optional<float> FindMajorityLevel(std::vector<float> levels) {
  if (std::ssize(levels) < MAJORITY_COUNT) return std::nullopt;
  const auto median = levels.begin() + std::ssize(levels) / 2;
  std::ranges::nth_element(levels, median);
  const auto count = std::ranges::count_if(levels, [&](float level) { return IsSameLevel(level, *median); });
  return count >= MAJORITY_COUNT ? std::optional(*median) : std::nullopt;
}

// Returns the level of most surfaces around the user, or lastGroundLevel if there is no majority. These count as
// surfaces at lastGroundLevel:
// - directions in which no surface is found
// - higher surfaces, because they are objects
// - lower surfaces while the user stands at lastGroundLevel, because the user may be on a bridge
float FindSurroundingGroundLevel(const std::vector<float>& levelsAround, float floorLevel, float lastGroundLevel) {
  const bool isOnLastGround = IsSameLevel(floorLevel, lastGroundLevel);
  std::vector<float> levels(SEARCH_DIRECTION_COUNT, lastGroundLevel);
  std::ranges::transform(levelsAround, levels.begin(), [&](float level) {
    const bool countsAsLastLevel = !IsSameLevel(level, lastGroundLevel) && (isOnLastGround || level > lastGroundLevel);
    return countsAsLastLevel ? lastGroundLevel : level;
  });
  return FindMajorityLevel(levels).value_or(lastGroundLevel);
}

}  // namespace

GnssHeightCorrector::GnssHeightCorrector(std::shared_ptr<ITimeMachine> timeMachine,
                                         IUserLocationManager* userLocationManager, ISceneManager* sceneManager,
                                         INtpProvider* ntpProvider)
    : GnssCorrector(std::move(timeMachine), userLocationManager, sceneManager, ntpProvider,
                    LogManager::GetLogger<GnssHeightCorrector>()) {}

void GnssHeightCorrector::Correct(const GnssData& gnssData, float timing, bool isDistanceThresholdEnabled,
                                  PositionCorrectionMode mode) {
  constexpr float HEIGHT_UPDATE_INTERVAL_WHEN_WALK_SECONDS = 3, HEIGHT_ERROR_THRESHOLD_METERS = 0.04f;
  const float correctionIntervalSeconds =
      mode == PositionCorrectionMode::Hybrid ? HEIGHT_UPDATE_INTERVAL_WHEN_WALK_SECONDS : timing;
  if (!gnssData.IsValid() || !gnssData.Altitude ||
      !IsCorrectionDue(gnssData, correctionIntervalSeconds, isDistanceThresholdEnabled, mode))
    return;

  const GeoCoordinate userLocation = FindUserLocation(gnssData);
  const double userAltitude = userLocation.Altitude;
  const auto heightError = static_cast<float>(
      _sceneManager->GetEllipsoid().GetEllipsoidalHeightOfThePoint(_camera->Position(), userAltitude) - userAltitude);
  if (!TryAcceptFix(gnssData, userLocation, gnssData.MetaInfo.VerticalAccuracy, UP))
    return _log->LogTrace("Update height skipped as the scene is more exact");
  if (std::abs(heightError) < HEIGHT_ERROR_THRESHOLD_METERS)
    return _log->LogTrace("Update height skipped due to threshold");

  LogCorrectionStart("Height", gnssData);
  _log->LogTraceFormat("Height from gnss {0} after time offset {1}, after antenna offset {2}", *gnssData.Altitude,
                       FindAntennaLocation(gnssData).Altitude, userAltitude);
  _sceneManager->LiftEllipsoidalRoot(heightError);
  HeightCorrected.Invoke();
  StoreLastCorrection();
}

ArHeightCorrector::ArHeightCorrector(ISpatialIntersectionDetector* spatialIntersectionDetector,
                                     IUserLocationManager* userLocationManager, ISceneReferenceFrame* sceneManager)
    : _spatialIntersectionDetector(spatialIntersectionDetector),
      _userLocationManager(userLocationManager),
      _sceneManager(sceneManager),
      _camera(&MainCamera()),
      _host(&AddToRoot(*SceneObject::Create("ArHeigthCorrectorHost")).Add<LiftHost>()),
      _log(LogManager::GetLogger<ArHeightCorrector>()) {
  ThrowIfEmpty(_spatialIntersectionDetector, "spatialIntersectionDetector");
  ThrowIfEmpty(_userLocationManager, "userLocationManager");
  ThrowIfEmpty(_sceneManager, "sceneManager");
}

void ArHeightCorrector::Correct() {
  constexpr float HEIGHT_ERROR_THRESHOLD_METERS = 0.05f;
  const auto measuredHeight = MeasurePhoneHeight();
  if (!measuredHeight || !(_lastGroundPosition || measuredHeight->IsPlausible())) return;
  if (_lastGroundPosition) _isTerrainReliable = true;  // the scene's height follows the ground from now on
  const float phoneHeight = measuredHeight->AboveGround;
  if (!IsCorrectionDue(phoneHeight)) return;
  _userLocationManager->SetUserHeight(phoneHeight);
  if (_heightLogFilter.ShouldLog(phoneHeight)) _log->LogInfoFormat("AR height detected, height is {0}", phoneHeight);
  const float verticalDrift = _sceneManager->ApplyClimbAndFindDrift(phoneHeight);
  if (std::abs(verticalDrift) > HEIGHT_ERROR_THRESHOLD_METERS) LiftScene(verticalDrift, phoneHeight);
}

// True if the scene's height may be corrected again: after a walk of 2 m or ForceNextCorrection(), or at once if the
// ground is unknown, the scene was moved, or its height is clearly wrong.
bool ArHeightCorrector::IsCorrectionDue(float phoneHeight) const {
  constexpr float DISTANCE_THRESHOLD_METERS = 2, SCENE_MOVED_METERS = 0.5f, TOO_WRONG_METERS = 0.25f;
  return !_lastGroundPosition || !_positionsAtLastLift ||
         glm::distance(_camera->Position(), _positionsAtLastLift->Camera) > DISTANCE_THRESHOLD_METERS ||
         glm::distance(_sceneManager->GetSceneRootPosition(), _positionsAtLastLift->SceneRoot) > SCENE_MOVED_METERS ||
         (!_liftRoutine.IsRunning() && std::abs(_sceneManager->GetVerticalDrift(phoneHeight)) > TOO_WRONG_METERS);
}

void ArHeightCorrector::OnTrackingJumped(const Vector3& jump) {
  constexpr float MAX_TRACKING_JUMP = 0.6f;  // metres; after a longer jump, the phone is in another place
  if (_lastGroundPosition && glm::length(jump) < MAX_TRACKING_JUMP) *_lastGroundPosition += jump;
}

std::optional<PhoneHeight> ArHeightCorrector::MeasurePhoneHeight() {
  const Vector3 cameraPosition = _camera->Position();
  const auto floorPosition = _spatialIntersectionDetector->GetIntersection(cameraPosition, -UP);
  if (!floorPosition) return std::nullopt;
  return PhoneHeight{
      LevelAboveTerrain(cameraPosition) - FindGroundLevel(cameraPosition, LevelAboveTerrain(*floorPosition)),
      cameraPosition.y - floorPosition->y};
}

float ArHeightCorrector::FindGroundLevel(const Vector3& cameraPosition, float floorLevel) {
  constexpr float MIN_WALKED_DISTANCE = 0.5f;  // metres since the last call
  constexpr float GROUND_TOLERANCE = 0.1f;     // metres
  constexpr float MAX_TERRAIN_ERROR = 0.5f;    // metres by which the scene's height may be wrong
  const std::vector<float> levelsAround = FindLevelsAround(cameraPosition);
  float groundLevel = floorLevel;
  if (const auto majorityLevel = _isMajorityLevelKnown ? std::nullopt : FindMajorityLevel(levelsAround)) {
    groundLevel = *majorityLevel;
    _isMajorityLevelKnown = true;
  } else if (_lastGroundPosition) {
    groundLevel = FindNextGroundLevel(levelsAround, cameraPosition, floorLevel);
  } else if (!_isTerrainReliable) {
    return LevelAboveTerrain(cameraPosition) - EstimateHeldHeight(LevelAboveTerrain(cameraPosition) - floorLevel);
  } else if (std::abs(floorLevel) > MAX_TERRAIN_ERROR) {
    groundLevel = 0;
  }
  const bool isUserOnGround = std::abs(floorLevel - groundLevel) < GROUND_TOLERANCE;
  if (!_lastGroundPosition ||
      (isUserOnGround && glm::distance(SkipY(cameraPosition), SkipY(*_lastGroundPosition)) > MIN_WALKED_DISTANCE))
    _heldPhoneHeight = EstimateHeldHeight(LevelAboveTerrain(cameraPosition) - std::min(floorLevel, groundLevel));
  _lastGroundPosition = cameraPosition - UP * (LevelAboveTerrain(cameraPosition) - groundLevel);
  return isUserOnGround ? floorLevel : groundLevel;
}

float ArHeightCorrector::FindNextGroundLevel(const std::vector<float>& levelsAround, const Vector3& cameraPosition,
                                             float floorLevel) {
  constexpr float MAX_PHONE_LOWERING = 0.4f;         // metres; the user may hold the phone lower than before
  constexpr float MAX_DISTANCE_WITHOUT_GROUND = 10;  // metres
  const auto isLevelFoundAround = [&](float level) {
    return std::ranges::any_of(levelsAround, [&](float other) { return IsSameLevel(other, level); });
  };
  const float lastGroundLevel = LevelAboveTerrain(*_lastGroundPosition);
  const bool hasUserClimbed = floorLevel > lastGroundLevel &&
                              LevelAboveTerrain(cameraPosition) - floorLevel > _heldPhoneHeight - MAX_PHONE_LOWERING &&
                              isLevelFoundAround(floorLevel);
  const float groundLevel =
      hasUserClimbed ? floorLevel : FindSurroundingGroundLevel(levelsAround, floorLevel, lastGroundLevel);
  if (IsSameLevel(floorLevel, groundLevel) || isLevelFoundAround(groundLevel))
    _groundLossPosition.reset();
  else if (!_groundLossPosition)
    _groundLossPosition = cameraPosition;
  else if (glm::distance(SkipY(cameraPosition), SkipY(*_groundLossPosition)) > MAX_DISTANCE_WITHOUT_GROUND)
    return floorLevel;
  return groundLevel;
}

std::vector<float> ArHeightCorrector::FindLevelsAround(const Vector3& cameraPosition) const {
  constexpr float SEARCH_RADIUS = 2, RAY_START_HEIGHT = 4;  // metres; the rays start above a trench's edges
  std::vector<float> levels;
  for (int i = 0; i < SEARCH_DIRECTION_COUNT; ++i) {
    const Vector3 offset =
        FromEuler({0, 360.0f * static_cast<float>(i) / SEARCH_DIRECTION_COUNT, 0}) * FORWARD * SEARCH_RADIUS;
    const auto surfacePoint =
        _spatialIntersectionDetector->GetIntersection(cameraPosition + offset + UP * RAY_START_HEIGHT, -UP);
    if (surfacePoint) levels.push_back(LevelAboveTerrain(*surfacePoint));
  }
  return levels;
}

void ArHeightCorrector::LiftScene(float verticalDrift, float phoneHeight) {
  _positionsAtLastLift = {_camera->Position(), _sceneManager->GetSceneRootPosition()};
  _host->StopAllRoutines();  // stops an unfinished movement. The new one starts where the old one has stopped
  Task<> liftTask(_sceneManager->LiftSceneRootWithAnimation(verticalDrift));
  liftTask.ContinueWith([this, phoneHeight](const Task<>& task) {
    task.Wait();
    HeightCorrected.Invoke(phoneHeight);
  });
  _liftRoutine = RunCoroutine(liftTask, *_host);
}

}  // namespace plom
