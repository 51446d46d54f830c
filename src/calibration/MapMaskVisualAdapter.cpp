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

// Above the map, or beside it on a phone that lies.
void PlaceHint(SceneObject& hint, bool isPortrait) {
  if (isPortrait)
    RectOf(hint).Place({0.5f, 1}, {300, 82}, {0, -SCREEN_MARGIN - TOUCH_SIZE - 7 * SCREEN_SPACING});
  else
    RectOf(hint).Place({0, 0.5f}, {150, 156}, {SCREEN_SPACING, SCREEN_SPACING});  // between the corners' buttons
}

}  // namespace

MapMaskVisualAdapter::MapMaskVisualAdapter() : _log(LogManager::GetLogger<MapMaskVisualAdapter>()) {}

void MapMaskVisualAdapter::AdaptToCalibrationState(CalibrationState state, bool isPortrait) {
  _currentState = state;
  _turnByCompass.reset();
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
  _automaticRotation = StartRoutine(RotateAutomatically());
}

void MapMaskVisualAdapter::ToWalkDirectionCalibration() {
  ForceStopAllActions();
  for (const auto& hint : {PositionHint, SwipeToRotateLabel}) hint->SetActive(false);
  MapMaskCanvas->Object().SetActive(false);
}

void MapMaskVisualAdapter::ShowMask(const Vector2& size, float y, const TexturePtr& picture) {
  RectOf(*Transformer).SetSizeDelta(size).SetAnchoredPosition({0, y});
  Transformer->Get<ImageGraphic>()->SetTexture(picture);
  Transformer->Get<Mask>()->UsesImageShape = picture != nullptr;
}

void MapMaskVisualAdapter::ForceStopAllActions() {
  CancelTimer("RotateScaleCircle");
  if (Transformer)
    Transformer->Get<TransformGesture>()->StateChanged.RemoveListener(
        this, &MapMaskVisualAdapter::UpdateRotationListeningState);
  if (_automaticRotation.IsRunning()) _log->LogInfo("Automatic rotation of the calibration map has been stopped");
  _automaticRotation.Stop();
  Resume();
}

void MapMaskVisualAdapter::Resume() {
  _rotationDelay.Stop();
  _pauseMapRotation = false;
  if (!_isTurnedByUser) _turnFromCamera.reset();
}

// It turns with the camera at once. How it lies from there the compass tells anew when it clearly disagrees.
Routine MapMaskVisualAdapter::RotateAutomatically() {
  SceneObject& map = *Transformer->Get<RectTransformer>()->RotationTransform;
  const SceneObject& camera = MainCamera();
  while (true) {
    if (!_pauseMapRotation && !_turnFromCamera) {
      const auto compass = SingletonOf<ICompassManager>().ReadCompass();
      const float turn = compass.value_or(static_cast<float>(FindUserHeading())) - camera.Heading();
      if (!_turnByCompass || std::abs(std::remainder(turn - *_turnByCompass, 360.0f)) > TURN_FROM_DEGREES) {
        const float from = map.LocalEuler().z - camera.Heading(), way = std::remainder(turn - from, 360.0f);
        for (float seconds = 0; seconds < TURN_SECONDS && !_pauseMapRotation;) {
          co_yield NextFrame{};
          seconds += static_cast<float>(CurrentClock().FrameDelta());
          const float share = std::min(seconds / TURN_SECONDS, 1.0f);
          if (!_pauseMapRotation) map.SetLocalEuler({0, 0, camera.Heading() + from + way * share});
        }
        _turnByCompass = turn;
      }
    }
    const auto turn = _turnFromCamera ? _turnFromCamera : _turnByCompass;
    if (!_pauseMapRotation && turn) map.SetLocalEuler({0, 0, camera.Heading() + *turn});
    co_yield NextFrame{};
  }
}

void MapMaskVisualAdapter::ResumeMapRotation() {
  Resume();
  _turnByCompass.reset();
  SwipeToRotateLabel->SetActive(true);
}

void MapMaskVisualAdapter::FollowCompass() {
  _isTurnedByUser = false;
  _turnFromCamera.reset();
  if (_currentState == CalibrationState::Direction) ResumeMapRotation();
}

void MapMaskVisualAdapter::UpdateRotationListeningState(GestureState now, GestureState) {
  if (now == GestureState::Began) {
    _isTurning = Transformer->Get<TransformGesture>()->Pointers().size() == 1;  // two look closer
    return;
  }
  _rotationDelay.Stop();
  if (now == GestureState::Possible || now == GestureState::Changed) {
    _pauseMapRotation = true;
    SwipeToRotateLabel->SetActive(false);
  } else {
    KeepTurn();
    _rotationDelay = StartRoutine(CountRotationDelay());
  }
}

// While nobody knows where the camera looks, turning the map says nothing.
void MapMaskVisualAdapter::KeepTurn() {
  const bool isTurned = std::exchange(_isTurning, false), isKnown = IsTrackingUsable();
  const float turn = Transformer->Get<RectTransformer>()->RotationTransform->LocalEuler().z;
  if (isKnown && (isTurned || !_isTurnedByUser)) _turnFromCamera = turn - MainCamera().Heading();
  _isTurnedByUser |= isTurned && isKnown;
  _pauseMapRotation = !_turnFromCamera || (isTurned && !isKnown);
}

Routine MapMaskVisualAdapter::CountRotationDelay() {
  co_yield Seconds{ROTATION_PAUSE_SECONDS};
  ResumeMapRotation();
}

}  // namespace plom
