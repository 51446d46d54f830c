// Corrects the heights in the scene while the user walks: by the receiver, and by the ground that tracking has found.
#pragma once

#include "GnssCorrector.h"
#include "HeightLogFilter.h"
#include "IArPlaneDetector.h"

namespace plom {

// Moves all objects with ellipsoidal heights up or down, until the camera has the height that the receiver measures.
class GnssHeightCorrector : public GnssCorrector {
 public:
  GnssHeightCorrector(std::shared_ptr<ITimeMachine> timeMachine, IUserLocationManager* userLocationManager,
                      ISceneManager* sceneManager, INtpProvider* ntpProvider);

  Event<> HeightCorrected;

  // Ignores fixes without an altitude.
  void Correct(const GnssData& gnssData, float timing, bool isDistanceThresholdEnabled, PositionCorrectionMode mode);
};

// Two heights of the phone, in metres.
struct PhoneHeight {
  float AboveGround;  // negative in a trench
  float AboveFloor;   // above the surface below the phone, such as the trench's floor or a table

  // True if a user may hold the phone at one of these heights.
  bool IsPlausible() const {
    return IArPlaneDetector::IsSpatialHeightAcceptable(AboveGround) ||
           IArPlaneDetector::IsSpatialHeightAcceptable(AboveFloor);
  }
};

// Measures the phone's height above the ground, and moves the scene up or down until its terrain has the same distance
// from the phone. The ground is the surface that continues around the user, not a trench or a table below the phone.
class ArHeightCorrector {
 public:
  // Uses the current main camera from now on. Throws std::invalid_argument if an argument is null.
  ArHeightCorrector(ISpatialIntersectionDetector* spatialIntersectionDetector,
                    IUserLocationManager* userLocationManager, ISceneReferenceFrame* sceneManager);

  Event<float /*userHeightMetres*/> HeightCorrected;  // raised after the scene has moved up or down

  void Correct();
  // Returns the phone's heights, or empty if tracking has found no surface below the phone. Call this regularly, even
  // while nothing is corrected: otherwise, the corrector cannot distinguish the ground from a trench.
  std::optional<PhoneHeight> MeasurePhoneHeight();
  // The next call of Correct() moves the scene even if the user has not walked on since the last correction.
  void ForceNextCorrection() { _positionsAtLastLift.reset(); }
  // Deletes the stored ground. Call this if the ground's position has changed, but the scene's height is still right.
  void ResetGround() {
    ForceNextCorrection();
    _lastGroundPosition.reset();
    _groundLossPosition.reset();
    _isMajorityLevelKnown = false;
  }
  // Like ResetGround(), for cases in which the scene's height may be wrong, too.
  void Reset() {
    ResetGround();
    _isTerrainReliable = false;
  }
  // Call this after a calibration. From then on, the scene's terrain is assumed to be at the height of the street.
  void OnCalibrated() { _isTerrainReliable = true; }
  // Call this when tracking has corrected its map by this vector. If the jump is short, moves the stored ground with
  // the map.
  void OnTrackingJumped(const Vector3& jump);

 private:
  bool IsCorrectionDue(float phoneHeight) const;
  // Levels are metres above the terrain. The floor is the surface below the phone.
  float LevelAboveTerrain(const Vector3& point) const { return _sceneManager->HeightAboveTerrain(point); }
  // Returns the level of the ground, which is that of most surfaces around the user. So a trench, a hedge or a lifting
  // platform below the phone is not the ground.
  float FindGroundLevel(const Vector3& cameraPosition, float floorLevel);
  // Returns the new level of the ground, based on _lastGroundPosition: the ground may rise or fall while the user
  // walks.
  float FindNextGroundLevel(const std::vector<float>& levelsAround, const Vector3& cameraPosition, float floorLevel);
  std::vector<float> FindLevelsAround(const Vector3& cameraPosition) const;  // leaves out directions without a surface
  void LiftScene(float verticalDrift, float phoneHeight);

  const Ref<ISpatialIntersectionDetector> _spatialIntersectionDetector;
  const Ref<IUserLocationManager> _userLocationManager;
  const Ref<ISceneReferenceFrame> _sceneManager;
  const Ref<SceneObject> _camera;
  const Ref<Component> _host;  // runs the animation of LiftScene()
  RoutineHandle _liftRoutine;
  const LogPtr _log;
  HeightLogFilter _heightLogFilter;
  struct LiftPositions {
    Vector3 Camera, SceneRoot;
  };
  std::optional<LiftPositions> _positionsAtLastLift;  // positions when the last vertical movement of the scene began
  std::optional<Vector3> _lastGroundPosition;         // point of the ground below the phone
  float _heldPhoneHeight = 0;                         // metres above the ground, when the user last walked on it
  std::optional<Vector3> _groundLossPosition;         // camera position where the ground was no longer found
  // These flags are false at first, and after a new origin of tracking. While both flags are false, any floor below the
  // phone may count as the ground.
  bool _isMajorityLevelKnown = false, _isTerrainReliable = false;
};

}  // namespace plom
