// Keep the scene's heights right while the user walks: by the receiver, and by the ground that tracking sees.
#pragma once

#include "GnssCorrector.h"
#include "HeightLogFilter.h"
#include "IArPlaneDetector.h"

namespace plom {

// Lifts what is placed by ellipsoidal height until the camera is as high as the receiver says.
class GnssHeightCorrector : public GnssCorrector {
 public:
  GnssHeightCorrector(std::shared_ptr<ITimeMachine> timeMachine, IUserLocationManager* userLocationManager,
                      ISceneManager* sceneManager, INtpProvider* ntpProvider);

  Event<> HeightCorrected;

  // A fix without an altitude corrects nothing.
  void Correct(const GnssData& gnssData, float timing, bool isDistanceThresholdEnabled, PositionCorrectionMode mode);
};

// In metres.
struct PhoneHeight {
  float AboveGround;  // below 0 in a trench
  float AboveFloor;   // of the trench, or a table: whatever lies below the phone

  // A phone is held so high above one of the two.
  bool IsPlausible() const {
    return IArPlaneDetector::IsSpatialHeightAcceptable(AboveGround) ||
           IArPlaneDetector::IsSpatialHeightAcceptable(AboveFloor);
  }
};

// Measures how high the phone is held, and lifts the scene until its terrain lies as far below. The ground is what goes
// on round the user.
class ArHeightCorrector {
 public:
  // Keeps the main camera of this moment. Each argument is an std::invalid_argument when missing.
  ArHeightCorrector(ISpatialIntersectionDetector* spatialIntersectionDetector,
                    IUserLocationManager* userLocationManager, ISceneReferenceFrame* sceneManager);

  Event<float /*userHeightMetres*/> HeightCorrected;  // once the scene has arrived

  void Correct();
  // None where nothing is seen below the phone. Has to be asked now and then while nothing is corrected, too, to know
  // the ground from the trench.
  std::optional<PhoneHeight> MeasureHeight();
  // With the next correction, however near the last one was.
  void ForceNextCorrection() { _lastLift.reset(); }
  // What was seen lies elsewhere now, but the scene stands as high as before.
  void ResetGround() {
    ForceNextCorrection();
    _ground.reset();
    _leftGroundAt.reset();
    _isMostKnown = false;
  }
  // The scene may stand anywhere, too.
  void Reset() {
    ResetGround();
    _standsOnStreet = false;
  }
  // The scene stands on the street, as far as anybody knows.
  void Calibrated() { _standsOnStreet = true; }
  // Tracking has set its map right: what was seen lies so far from there.
  void Jump(const Vector3& way);

 private:
  bool IsDue(float height) const;
  // All levels are metres above the terrain. The floor is what lies below the phone.
  float LevelOf(const Vector3& point) const { return _sceneManager->HeightAboveTrueGround(point); }
  // It is the level that most of what lies about the user shares: neither a trench below his phone, nor a hedge, nor a
  // lift's basket.
  float FindGround(const Vector3& camera, float floor);
  float FollowGround(const std::vector<float>& around, const Vector3& camera, float floor);
  std::vector<float> LookAround(const Vector3& camera) const;  // where a floor is seen
  void Lift(float drift, float height);

  const Ref<ISpatialIntersectionDetector> _spatialIntersectionDetector;
  const Ref<IUserLocationManager> _userLocationManager;
  const Ref<ISceneReferenceFrame> _sceneManager;
  const Ref<SceneObject> _camera;
  const Ref<Component> _host;  // runs the lift
  RoutineHandle _lift;
  const LogPtr _log;
  HeightLogFilter _loggedHeight;
  struct Places {
    Vector3 Camera, SceneRoot;
  };
  std::optional<Places> _lastLift;       // when it began
  std::optional<Vector3> _ground;        // below the phone when it was found last
  float _held = 0;                       // metres of the phone above it as he walked there
  std::optional<Vector3> _leftGroundAt;  // since then nothing of it is seen
  // Since tracking began. Until one of them is true any floor may be the ground.
  bool _isMostKnown = false, _standsOnStreet = false;
};

}  // namespace plom
