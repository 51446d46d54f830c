#include "HeightCorrectors.h"

#include "LogManager.h"
#include "SceneExtensions.h"
#include "Task.h"
#include "ThrowIfEmpty.h"
#include "VectorExtensions.h"

namespace plom {
namespace {

class LiftHost : public Component {};

constexpr std::ptrdiff_t SAMPLE_COUNT = 8, MAJORITY = 5;  // directions to search for the ground; how many must agree
constexpr float LEVEL_TOLERANCE = 0.2f;                   // metres; the ground may be uneven

bool IsSameLevel(float a, float b) { return std::abs(a - b) <= LEVEL_TOLERANCE; }

// A phone is held up to 1.9 m above the feet. If the floor is farther below, it is the floor of a trench.
float EstimateHeldHeight(float metres) {
  constexpr float MAX_HEIGHT = 1.9f, USUAL_HEIGHT = 1.5f;
  return metres > MAX_HEIGHT ? USUAL_HEIGHT : metres;
}

std::optional<float> FindMajorityLevel(std::vector<float> levels) {
  if (std::ssize(levels) < MAJORITY) return std::nullopt;
  const auto median = levels.begin() + std::ssize(levels) / 2;
  std::ranges::nth_element(levels, median);
  const auto count = std::ranges::count_if(levels, [&](float level) { return IsSameLevel(level, *median); });
  return count >= MAJORITY ? std::optional(*median) : std::nullopt;
}

// Returns the level of most surfaces around the user, or the last ground if there is no majority. Counts as the last
// ground:
// - directions in which no surface is found
// - higher surfaces, because they are objects
// - while the user is on the last ground, lower surfaces, too: the user may be on a bridge
float UpdateGroundLevel(const std::vector<float>& levelsAround, float floor, float lastLevel) {
  const bool isOnLastGround = IsSameLevel(floor, lastLevel);
  std::vector<float> levels(SAMPLE_COUNT, lastLevel);
  std::ranges::transform(levelsAround, levels.begin(), [&](float level) {
    const bool isIgnored = !IsSameLevel(level, lastLevel) && (isOnLastGround || level > lastLevel);
    return isIgnored ? lastLevel : level;
  });
  return FindMajorityLevel(levels).value_or(lastLevel);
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
  const float seconds = mode == PositionCorrectionMode::Hybrid ? HEIGHT_UPDATE_INTERVAL_WHEN_WALK_SECONDS : timing;
  if (!gnssData.IsValid() || !gnssData.Altitude || !IsDue(gnssData, seconds, isDistanceThresholdEnabled, mode)) return;

  const GeoCoordinate user = FindUser(gnssData);
  const double altitude = user.Altitude;
  const auto deltaY = static_cast<float>(
      _sceneManager->GetEllipsoid().GetEllipsoidalHeightOfThePoint(_camera->Position(), altitude) - altitude);
  if (!AcceptFix(gnssData, user, gnssData.MetaInfo.VerticalAccuracy, UP))
    return _log->LogTrace("Update height skipped as the scene is more exact");
  if (std::abs(deltaY) < HEIGHT_ERROR_THRESHOLD_METERS) return _log->LogTrace("Update height skipped due to threshold");

  LogStart("Height", gnssData);
  _log->LogTraceFormat("Height from gnss {0} after time offset {1}, after antenna offset {2}", *gnssData.Altitude,
                       FindAntenna(gnssData).Altitude, altitude);
  _sceneManager->LiftEllipsoidalRoot(deltaY);
  HeightCorrected.Invoke();
  SetLastCorrection();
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
  const auto measured = MeasureHeight();
  if (!measured || !(_lastGroundPosition || measured->IsPlausible())) return;
  if (_lastGroundPosition) _isTerrainReliable = true;  // from now on, the scene's height follows the ground
  const float height = measured->AboveGround;
  if (!IsDue(height)) return;
  _userLocationManager->SetUserHeight(height);
  if (_heightLogFilter.ShouldLog(height)) _log->LogInfoFormat("AR height detected, height is {0}", height);
  const float drift = _sceneManager->ApplyMeasuredGround(height);
  if (std::abs(drift) > HEIGHT_ERROR_THRESHOLD_METERS) LiftScene(drift, height);
}

// True if the scene's height may be corrected again: after a walk of 2 m, or at once if the scene was moved or its
// height is clearly wrong.
bool ArHeightCorrector::IsDue(float height) const {
  constexpr float DISTANCE_THRESHOLD_METERS = 2, SCENE_MOVED_METERS = 0.5f, TOO_WRONG_METERS = 0.25f;
  return !_lastGroundPosition || !_lastLift ||
         glm::distance(_camera->Position(), _lastLift->Camera) > DISTANCE_THRESHOLD_METERS ||
         glm::distance(_sceneManager->GetSceneRootPosition(), _lastLift->SceneRoot) > SCENE_MOVED_METERS ||
         (!_liftRoutine.IsRunning() && std::abs(_sceneManager->GetVerticalDrift(height)) > TOO_WRONG_METERS);
}

void ArHeightCorrector::Jump(const Vector3& jump) {
  constexpr float MAX_JUMP = 0.6f;  // metres; after a longer jump, the phone is in another place
  if (_lastGroundPosition && glm::length(jump) < MAX_JUMP) *_lastGroundPosition += jump;
}

std::optional<PhoneHeight> ArHeightCorrector::MeasureHeight() {
  const Vector3 camera = _camera->Position();
  const auto floor = _spatialIntersectionDetector->GetIntersection(camera, -UP);
  if (!floor) return std::nullopt;
  return PhoneHeight{LevelOf(camera) - FindGround(camera, LevelOf(*floor)), camera.y - floor->y};
}

float ArHeightCorrector::FindGround(const Vector3& camera, float floor) {
  constexpr float MIN_WALK = 0.5f;           // metres since the last call
  constexpr float GROUND_TOLERANCE = 0.1f;   // metres
  constexpr float TERRAIN_TOLERANCE = 0.5f;  // metres by which the scene's height may be wrong
  const std::vector<float> levelsAround = FindLevelsAround(camera);
  float ground = floor;
  if (const auto majorityLevel = _isMajorityLevelKnown ? std::nullopt : FindMajorityLevel(levelsAround)) {
    ground = *majorityLevel;
    _isMajorityLevelKnown = true;
  } else if (_lastGroundPosition) {
    ground = FollowGround(levelsAround, camera, floor);
  } else if (!_isTerrainReliable) {
    return LevelOf(camera) - EstimateHeldHeight(LevelOf(camera) - floor);
  } else if (std::abs(floor) > TERRAIN_TOLERANCE) {
    ground = 0;
  }
  const bool isOnGround = std::abs(floor - ground) < GROUND_TOLERANCE;
  if (!_lastGroundPosition || (isOnGround && glm::distance(SkipY(camera), SkipY(*_lastGroundPosition)) > MIN_WALK))
    _heldPhoneHeight = EstimateHeldHeight(LevelOf(camera) - std::min(floor, ground));
  _lastGroundPosition = camera - UP * (LevelOf(camera) - ground);
  return isOnGround ? floor : ground;
}

float ArHeightCorrector::FollowGround(const std::vector<float>& levelsAround, const Vector3& camera, float floor) {
  constexpr float MAX_LOWERING = 0.4f;  // metres; the user may hold the phone lower than before
  constexpr float MAX_DISTANCE = 10;    // metres walked without finding the ground
  const auto isFoundAround = [&](float level) {
    return std::ranges::any_of(levelsAround, [&](float other) { return IsSameLevel(other, level); });
  };
  const float lastLevel = LevelOf(*_lastGroundPosition);
  const bool hasClimbed =
      floor > lastLevel && LevelOf(camera) - floor > _heldPhoneHeight - MAX_LOWERING && isFoundAround(floor);
  const float ground = hasClimbed ? floor : UpdateGroundLevel(levelsAround, floor, lastLevel);
  if (IsSameLevel(floor, ground) || isFoundAround(ground))
    _groundLossPosition.reset();
  else if (!_groundLossPosition)
    _groundLossPosition = camera;
  else if (glm::distance(SkipY(camera), SkipY(*_groundLossPosition)) > MAX_DISTANCE)
    return floor;
  return ground;
}

std::vector<float> ArHeightCorrector::FindLevelsAround(const Vector3& camera) const {
  constexpr float RADIUS = 2, RAY_START = 4;  // metres; rays start above the phone, as it may be in a trench
  std::vector<float> levels;
  for (int i = 0; i < SAMPLE_COUNT; ++i) {
    const Vector3 offset = FromEuler({0, 360.0f * static_cast<float>(i) / SAMPLE_COUNT, 0}) * FORWARD * RADIUS;
    const auto floor = _spatialIntersectionDetector->GetIntersection(camera + offset + UP * RAY_START, -UP);
    if (floor) levels.push_back(LevelOf(*floor));
  }
  return levels;
}

void ArHeightCorrector::LiftScene(float drift, float height) {
  _lastLift = {_camera->Position(), _sceneManager->GetSceneRootPosition()};
  _host->StopAllRoutines();  // the new movement starts where the last one has stopped
  Task<> lifting(_sceneManager->LiftSceneRootWithAnimation(drift));
  lifting.ContinueWith([this, height](const Task<>& task) {
    task.Wait();
    HeightCorrected.Invoke(height);
  });
  _liftRoutine = RunCoroutine(lifting, *_host);
}

}  // namespace plom
