// Keep the scene's heights right while the user walks: by the receiver, and by the ground that tracking sees.
#pragma once

#include "GnssCorrector.h"
#include "IArPlaneDetector.h"
#include "LoggedHeight.h"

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

// Measures how high the phone is held, and lifts the scene until its terrain lies as far below.
class ArHeightCorrector {
 public:
  // Keeps the main camera of this moment. Each argument is an std::invalid_argument when missing.
  ArHeightCorrector(ISpatialIntersectionDetector* spatialIntersectionDetector,
                    IUserLocationManager* userLocationManager, ISceneFrame* sceneManager);

  Event<float /*userHeightMetres*/> HeightCorrected;  // once the scene has arrived

  void Correct();
  // Metres of the phone above the ground, also while it is held over a trench; none where nothing is seen below it. Has
  // to be asked now and then while nothing is corrected, too, to know the ground from the trench.
  std::optional<float> MeasureHeight();
  // With the next correction, however near the last one was.
  void MeasureAnew() { _lastLift.reset(); }
  // What was seen lies elsewhere now.
  void BeginAnew() {
    MeasureAnew();
    _lastSight.reset();
    _doubtedFrom.reset();
  }

 private:
  struct Sight {
    Vector3 Camera, Ground;
    float Height() const { return Camera.y - Ground.y; }
  };
  bool IsDue() const;
  // False for what is no ground: the bottom of a trench that the phone is held over, a table.
  bool TakeAsGround(const Sight& sight);
  std::optional<Sight> Look() const;
  void Lift(float drift, float height);

  const Ref<ISpatialIntersectionDetector> _spatialIntersectionDetector;
  const Ref<IUserLocationManager> _userLocationManager;
  const Ref<ISceneFrame> _sceneManager;
  const Ref<SceneObject> _camera;
  const Ref<Component> _host;  // runs the lift
  const LogPtr _log;
  LoggedHeight _loggedHeight;
  struct Places {
    Vector3 Camera, SceneRoot;
  };
  std::optional<Places> _lastLift;      // when it began
  std::optional<Sight> _lastSight;      // that counted
  std::optional<Vector3> _doubtedFrom;  // the camera when the ground first seemed to be elsewhere
};

}  // namespace plom
