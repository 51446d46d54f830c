// The window through which the calibration map is seen: the whole screen while the user looks for his place, then a
// disc below the camera's picture. There the map follows the compass until he has turned it himself: then it turns with
// the camera, also after a step back.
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
  static constexpr double ROTATION_PAUSE_SECONDS =
      3;  // after a touch that has not turned the map it follows the camera alone
  static constexpr float TURN_SECONDS = 0.3f, TURN_FROM_DEGREES = 4;

  MapMaskVisualAdapter();

  TexturePtr PositionCalibrationMapMask, DirectionCalibrationMapMask;  // none: the whole rectangle
  // Canvas units; in the first step width and height change places on a screen that lies.
  Vector2 MaskCanvasSizeOnPositionCalibration{375, 667};
  Vector2 MaskCanvasSizeOnDirectionCalibration{490, 565};
  float DirectionMapMaskYPositionPortrait = -245, DirectionMapMaskYPositionLandscape = -185;
  Ref<Canvas> MapMaskCanvas;
  Ref<SceneObject> Transformer;  // is the mask, and has the map's gesture
  Ref<SceneObject> DirectionCircle, DirectionVector, SwipeToRotateLabel;
  Ref<SceneObject> PositionHint;  // says what to do in the first step

  void AdaptToCalibrationState(CalibrationState state, bool isPortrait);
  void SwitchOrientation(bool isPortrait);
  void ResumeMapRotation();  // at once, though the user has just touched the map
  void FollowCompass();      // again, though he has turned it
  bool IsTurnedByUser() const { return _isTurnedByUser; }
  void ForceStopAllActions();

  void OnDestroyed() override { ForceStopAllActions(); }

 private:
  void ToPositionCalibration();
  void ToPlomDirectionCalibration();
  void ToWalkDirectionCalibration();
  void ShowMask(const Vector2& size, float y, const TexturePtr& picture);
  void UpdateRotationListeningState(GestureState now, GestureState before);
  void KeepTurn();
  void Resume();
  Routine RotateAutomatically();
  Routine CountRotationDelay();

  const LogPtr _log;
  CalibrationState _currentState = CalibrationState::Position;
  bool _isPortrait = true;
  bool _pauseMapRotation = false;
  bool _isTurning = false;               // under a finger
  bool _isTurnedByUser = false;          // else the compass leads it again after a pause
  std::optional<float> _turnFromCamera;  // degrees from where the camera looks, as the user has left the map
  std::optional<float> _turnByCompass;   // the same as the compass has told it in this step
  RoutineHandle _automaticRotation, _rotationDelay;
};

}  // namespace plom
