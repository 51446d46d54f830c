#include "CalibrationMenuController.h"

#include "DisplayOrientation.h"
#include "LocateUser.h"
#include "Scene.h"

namespace plom {

void CalibrationMenuController::Initialize(const WalkServices& services) {
  DirectionCalibrationController->Init(services);
  DirectionCalibrationController->DetectionDirectionStateEvent.AddListener(
      this, [this](bool isDetecting) { ToolbarAdapter->SetDirectionDetectorState(isDetecting); });
}

void CalibrationMenuController::OnFirstFrame() {
  DisplayOrientation::Instance().OrientationChanged.AddListener(this,
                                                                &CalibrationMenuController::SwitchScreenOrientation);
  SwitchScreenOrientation(ScreenOrientation::Portrait);
}

void CalibrationMenuController::SwitchScreenOrientation(ScreenOrientation) {
  const bool isPortrait = DisplayOrientation::Instance().IsPortrait();
  if (const Canvas* canvas = CanvasOf(*MapTouchArea)) TileProvider->MenuResolution = canvas->SizeInUnits();
  MapMaskAdapter->SwitchOrientation(isPortrait);
  ToolbarAdapter->SwitchOrientation(isPortrait);
  DirectionCalibrationController->SwitchOrientation(isPortrait);
}

void CalibrationMenuController::RenderMap(const GeoCoordinate& location, float azimuth, int zoomLvl,
                                          MapProvider mapProvider, std::optional<Guid> customMapProvider,
                                          MapPositionPtr mapPositionController) {
  _mapPositionController = Placemarks->MapPositionController = std::move(mapPositionController);
  CentreMap(*_mapPositionController, RectTransformer(), location);
  RectTransformer().RotationTransform->SetLocalEuler({0, 0, azimuth});
  TileProvider->Initialize(_mapPositionController, {{zoomLvl, 6, 2.5f, true}, {zoomLvl - 1, 4, 1.5f, false}},
                           mapProvider, customMapProvider, Placemarks.Get());
  TileProvider->StartProcess();
}

void CalibrationMenuController::SwitchScreenToStep(CalibrationState state) {
  const bool isPortrait = DisplayOrientation::Instance().IsPortrait();
  MapMaskAdapter->AdaptToCalibrationState(state, isPortrait);
  ToolbarAdapter->AdaptToCalibrationState(state, isPortrait);
  LocationMarkerAdapter->SetVisualState(state);
  InitialApproximateCoordinatesPlane->Object().SetActive(state == CalibrationState::Position);
  RectTransformer().SetEnabled(state == CalibrationState::Position);
  MapTouchArea->Get<CalibrationMapTransformController>()->RegularScale = Vector3(INITIAL_MAP_SCALE);
  RectTransformer().ScalingTransform->SetLocalScale(Vector3(INITIAL_MAP_SCALE));
  constexpr double COMPASS_UPDATE_SECONDS = 0.1, MARKER_UPDATE_SECONDS = 1;
  Compass->SetActive(state != CalibrationState::Walk);
  if (state == CalibrationState::Walk) return CancelAllTimers();
  StartTimer("UpdateCompass", 0, COMPASS_UPDATE_SECONDS, [this] { UpdateCompass(); });
  StartTimer("UpdateGnssMarkerPosition", 0, MARKER_UPDATE_SECONDS, [this] { UpdateGnssMarkerPosition(); });
}

void CalibrationMenuController::StartMapPositionCalibration() {
  SwitchScreenToStep(CalibrationState::Position);
  RectTransformer().RotationTransform->SetLocalRotation({1, 0, 0, 0});
  ResetDirectionCalibrationSettings();
  ToolbarAdapter->ShowBackToLocationCalibrationButton(false);
}

void CalibrationMenuController::EndMapPositionCalibration() {
  ToolbarAdapter->ShowBackToLocationCalibrationButton(true);
}

void CalibrationMenuController::StartPlomDirectionCalibration() {
  SwitchScreenToStep(CalibrationState::Direction);
  MapTouchArea->Get<WorldDirectionCalibrationMapTransformer>()->SetEnabled(true);
}

void CalibrationMenuController::StartWalkDirectionCalibration() {
  SwitchScreenToStep(CalibrationState::Walk);
  ResetDirectionCalibrationSettings();
  DirectionCalibrationController->Object().SetActive(true);
  DirectionCalibrationController->StartDetection();
}

void CalibrationMenuController::StopWalkDirectionCalibration() {
  DirectionCalibrationController->StopDetection();
  DirectionCalibrationController->Object().SetActive(false);
}

// Disables the gestures of the direction step, and resets the map's offset and rotation.
void CalibrationMenuController::ResetDirectionCalibrationSettings() {
  auto& directionStepMapTransformer = *MapTouchArea->Get<WorldDirectionCalibrationMapTransformer>();
  directionStepMapTransformer.SetEnabled(false);
  directionStepMapTransformer.TranslationTransform->SetLocalPosition(Vector3(0));
  directionStepMapTransformer.RotationTransform->SetLocalRotation({1, 0, 0, 0});
}

void CalibrationMenuController::UpdateCompass() const {
  if (!Compass) return;  // the screen is being destroyed
  Compass->SetLocalEuler({0, 0, RectTransformer().RotationTransform->LocalEuler().z});
}

void CalibrationMenuController::UpdateGnssMarkerPosition() const {
  if (!_mapPositionController || !Gnss2DMarker) return;
  const GnssData fix = SingletonOf<IGnssManager>().ReadGnss();
  const auto markerPosition = fix.IsValid() ? GeoCoordinate(fix.Latitude, fix.Longitude) : FindCompanyLocation();
  if (markerPosition)
    Gnss2DMarker->SetLocalPosition(Vector3(_mapPositionController->GeoToLocalCoordinates(*markerPosition), 0));
}

void CalibrationMenuController::UpdateDebugState(std::shared_ptr<const DebugState> state) const {
  DirectionCalibrationController->UpdateDebugState(std::move(state));
}

}  // namespace plom
