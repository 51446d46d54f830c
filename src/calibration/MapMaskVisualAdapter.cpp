#include "MapMaskVisualAdapter.h"

#include "CheckTracking.h"
#include "Clock.h"
#include "IGnssManager.h"
#include "LocateUser.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "Screens.h"

namespace plom {
namespace {

// Puts the hint above the map in portrait, and beside the map in landscape.
void PlaceHint(SceneObject& hint, bool isPortrait) {
  if (isPortrait)
    RectOf(hint).Place({0.5f, 1}, {300, 82}, {0, -SCREEN_MARGIN - TOUCH_SIZE - 7 * SCREEN_SPACING});
  else
    RectOf(hint).Place({0, 0.5f}, {150, 156}, {SCREEN_SPACING, SCREEN_SPACING});  // between the buttons in the corners
}

}  // namespace

MapMaskVisualAdapter::MapMaskVisualAdapter() : _log(LogManager::GetLogger<MapMaskVisualAdapter>()) {}

void MapMaskVisualAdapter::AdaptToCalibrationState(CalibrationState state, bool isPortrait) {
  _currentState = state;
  _rotationByCompass.reset();
  SwitchOrientation(isPortrait);
}

void MapMaskVisualAdapter::SwitchOrientation(bool isPortrait) {
  _isPortrait = isPortrait;
  switch (_currentState) {
    case CalibrationState::Position: return ToPositionCalibration();
    case CalibrationState::Direction: return ToPlomDirectionCalibration();
    case CalibrationState::Walk: return ToWalkDirectionCalibration();
  }
}

void MapMaskVisualAdapter::ToPositionCalibration() {
  ForceStopAllActions();
  MapMaskCanvas->Object().SetActive(true);
  for (const auto& part : {DirectionCircle, DirectionVector, SwipeToRotateLabel}) part->SetActive(false);
  PositionHint->SetActive(true);
  PlaceHint(*PositionHint, _isPortrait);
  const Vector2& size = MaskCanvasSizeOnPositionCalibration;
  ShowMask(_isPortrait ? size : Vector2(size.y, size.x), 0, PositionCalibrationMapMask);
}

void MapMaskVisualAdapter::ToPlomDirectionCalibration() {
  ForceStopAllActions();
  MapMaskCanvas->Object().SetActive(true);
  for (const auto& part : {DirectionCircle, DirectionVector, SwipeToRotateLabel}) part->SetActive(true);
  PositionHint->SetActive(false);
  PlaceHint(*SwipeToRotateLabel, _isPortrait);
  const float y = _isPortrait ? DirectionMapMaskYPositionPortrait : DirectionMapMaskYPositionLandscape;
  ShowMask(Vector2(MaskCanvasSizeOnDirectionCalibration.x), y, DirectionCalibrationMapMask);
  RectOf(*DirectionCircle).SetAnchoredPosition({0, y});
  StartTimer("RotateScaleCircle", 0, MEASURE_CIRCLE_UPDATE_RATE, [this] {
    if (DirectionCircle)
      DirectionCircle->SetLocalRotation(Transformer->Get<RectTransformer>()->RotationTransform->LocalRotation());
  });
  Transformer->Get<TransformGesture>()->StateChanged.AddListener(this,
                                                                 &MapMaskVisualAdapter::UpdateRotationListeningState);
  _log->LogInfo("Start automatic rotation of the calibration map");
  _automaticRotationRoutine = StartRoutine(RotateAutomatically());
}

void MapMaskVisualAdapter::ToWalkDirectionCalibration() {
  ForceStopAllActions();
  for (const auto& hint : {PositionHint, SwipeToRotateLabel}) hint->SetActive(false);
  MapMaskCanvas->Object().SetActive(false);
}

void MapMaskVisualAdapter::ShowMask(const Vector2& size, float y, const TexturePtr& maskTexture) {
  RectOf(*Transformer).SetSizeDelta(size).SetAnchoredPosition({0, y});
  Transformer->Get<ImageGraphic>()->SetTexture(maskTexture);
  Transformer->Get<Mask>()->UsesImageShape = maskTexture != nullptr;
}

void MapMaskVisualAdapter::ForceStopAllActions() {
  CancelTimer("RotateScaleCircle");
  if (Transformer)
    Transformer->Get<TransformGesture>()->StateChanged.RemoveListener(
        this, &MapMaskVisualAdapter::UpdateRotationListeningState);
  if (_automaticRotationRoutine.IsRunning())
    _log->LogInfo("Automatic rotation of the calibration map has been stopped");
  _automaticRotationRoutine.Stop();
  EndPause();
}

void MapMaskVisualAdapter::EndPause() {
  _rotationDelayRoutine.Stop();
  _pauseMapRotation = false;
  if (!_isTurnedByUser) _rotationByUser.reset();
}

// Turns the map with the camera in each frame. Until the user has turned the map, also corrects its rotation if the
// compass differs from it by more than MIN_CORRECTION_DEGREES.
Routine MapMaskVisualAdapter::RotateAutomatically() {
  SceneObject& map = *Transformer->Get<RectTransformer>()->RotationTransform;
  const SceneObject& camera = MainCamera();
  while (true) {
    if (!_pauseMapRotation && !_rotationByUser) {
      const auto compass = SingletonOf<ICompassManager>().ReadCompass();
      const float rotation = compass.value_or(static_cast<float>(FindUserHeading())) - camera.Heading();
      if (!_rotationByCompass ||
          std::abs(std::remainder(rotation - *_rotationByCompass, 360.0f)) > MIN_CORRECTION_DEGREES) {
        const float startRotation = map.LocalEuler().z - camera.Heading(),
                    difference = std::remainder(rotation - startRotation, 360.0f);
        for (float seconds = 0; seconds < CORRECTION_SECONDS && !_pauseMapRotation;) {
          co_yield NextFrame{};
          seconds += static_cast<float>(CurrentClock().FrameDelta());
          const float progress = std::min(seconds / CORRECTION_SECONDS, 1.0f);
          if (!_pauseMapRotation) map.SetLocalEuler({0, 0, camera.Heading() + startRotation + difference * progress});
        }
        _rotationByCompass = rotation;
      }
    }
    const auto rotation = _rotationByUser ? _rotationByUser : _rotationByCompass;
    if (!_pauseMapRotation && rotation) map.SetLocalEuler({0, 0, camera.Heading() + *rotation});
    co_yield NextFrame{};
  }
}

void MapMaskVisualAdapter::ResumeMapRotation() {
  EndPause();
  _rotationByCompass.reset();
  SwipeToRotateLabel->SetActive(true);
}

void MapMaskVisualAdapter::FollowCompass() {
  _isTurnedByUser = false;
  _rotationByUser.reset();
  if (_currentState == CalibrationState::Direction) ResumeMapRotation();
}

void MapMaskVisualAdapter::UpdateRotationListeningState(GestureState now, GestureState) {
  if (now == GestureState::Began) {
    _isUserTurning = Transformer->Get<TransformGesture>()->Pointers().size() == 1;  // two pointers zoom
    return;
  }
  _rotationDelayRoutine.Stop();
  if (now == GestureState::Possible || now == GestureState::Changed) {
    _pauseMapRotation = true;
    SwipeToRotateLabel->SetActive(false);
  } else {
    StoreRotation();
    _rotationDelayRoutine = StartRoutine(CountRotationDelay());
  }
}

// Stores how the user has turned the map. Ignores the user's rotation while tracking does not work, because the
// camera's heading is then unknown.
void MapMaskVisualAdapter::StoreRotation() {
  const bool isTurned = std::exchange(_isUserTurning, false), isTracking = IsTrackingUsable();
  const float rotation = Transformer->Get<RectTransformer>()->RotationTransform->LocalEuler().z;
  if (isTracking && (isTurned || !_isTurnedByUser)) _rotationByUser = rotation - MainCamera().Heading();
  _isTurnedByUser |= isTurned && isTracking;
  _pauseMapRotation = !_rotationByUser || (isTurned && !isTracking);
}

Routine MapMaskVisualAdapter::CountRotationDelay() {
  co_yield Seconds{ROTATION_PAUSE_SECONDS};
  ResumeMapRotation();
}

}  // namespace plom
