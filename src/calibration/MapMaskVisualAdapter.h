// Controls which part of the calibration map is visible: the whole screen while the user chooses a position, then a
// disc at the bottom. In the disc, the map follows the compass until the user turns it. After this, it turns with the
// camera, even if the user goes back a step in between.
#pragma once

#include "CalibrationState.h"
#include "Canvas.h"
#include "Graphics2d.h"
#include "LogManager.h"
#include "RectTransformer.h"

namespace plom {

class MapMaskVisualAdapter : public Component {
 public:
  static constexpr double MEASURE_CIRCLE_UPDATE_RATE = 0.05;  // seconds
  // After a touch that has not turned the map, the map ignores the compass for this time.
  static constexpr double ROTATION_PAUSE_SECONDS = 3;
  static constexpr float CORRECTION_SECONDS = 0.3f, MIN_CORRECTION_DEGREES = 4;

  MapMaskVisualAdapter();

  TexturePtr PositionCalibrationMapMask, DirectionCalibrationMapMask;  // null: the whole rectangle is visible
  // In canvas units. The size for the position step is that for portrait: in landscape, width and height are swapped.
  Vector2 MaskCanvasSizeOnPositionCalibration{375, 667};
  Vector2 MaskCanvasSizeOnDirectionCalibration{490, 565};
  float DirectionMapMaskYPositionPortrait = -245, DirectionMapMaskYPositionLandscape = -185;
  Ref<Canvas> MapMaskCanvas;
  Ref<SceneObject> Transformer;  // has the mask and the map's gesture
  Ref<SceneObject> DirectionCircle, DirectionVector, SwipeToRotateLabel;
  Ref<SceneObject> PositionHint;  // text for the position step

  void AdaptToCalibrationState(CalibrationState state, bool isPortrait);
  void SwitchOrientation(bool isPortrait);
  void ResumeMapRotation();  // at once, without the usual pause after a touch
  void FollowCompass();      // even if the user has turned the map
  bool IsTurnedByUser() const { return _isTurnedByUser; }
  void ForceStopAllActions();

  void OnDestroyed() override { ForceStopAllActions(); }

 private:
  void ToPositionCalibration();
  void ToPlomDirectionCalibration();
  void ToWalkDirectionCalibration();
  void ShowMask(const Vector2& size, float y, const TexturePtr& maskTexture);
  void UpdateRotationListeningState(GestureState now, GestureState before);
  void StoreRotation();
  void EndPause();
  Routine RotateAutomatically();
  Routine CountRotationDelay();

  const LogPtr _log;
  CalibrationState _currentState = CalibrationState::Position;
  bool _isPortrait = true;
  bool _pauseMapRotation = false;
  bool _isUserTurning = false;              // the user is turning the map now
  bool _isTurnedByUser = false;             // true: the map ignores the compass; false: follows it again after a pause
  std::optional<float> _rotationByUser;     // map rotation minus camera heading in degrees, after the user's last touch
  std::optional<float> _rotationByCompass;  // map rotation minus camera heading by the compass, in this step
  RoutineHandle _automaticRotationRoutine, _rotationDelayRoutine;
};

}  // namespace plom
