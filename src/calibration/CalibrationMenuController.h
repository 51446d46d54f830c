// The screen of the calibration. It shows the map and the controls of the current step.
#pragma once

#include "CalibrationMapGestures.h"
#include "CalibrationPlacemarkProvider.h"
#include "CalibrationToolbar.h"
#include "GnssAccuracyBubblesController.h"
#include "LocationMarkerVisualAdapter.h"
#include "MapMaskVisualAdapter.h"
#include "Screen.h"
#include "TileProvider.h"
#include "WorldDirectionCalibrationController.h"

namespace plom {

class CalibrationMenuController : public Component {
 public:
  static constexpr float INITIAL_MAP_SCALE = 6;  // the map's scale when a step starts

  Ref<CalibrationPlacemarkProvider> Placemarks;
  Ref<RectTransform> InitialApproximateCoordinatesPlane;  // circle round the user's approximate position
  Ref<WorldDirectionCalibrationController> DirectionCalibrationController;
  Ref<GnssAccuracyBubblesController> AccuracyBubbles;
  Ref<SceneObject> MapTouchArea;  // has the components that handle touches on the map
  Ref<plom::TileProvider> TileProvider;
  Ref<LocationMarkerVisualAdapter> LocationMarkerAdapter;
  Ref<MapMaskVisualAdapter> MapMaskAdapter;
  Ref<SceneObject> Compass, Gnss2DMarker;
  Ref<ToolbarVisualAdapter> ToolbarAdapter;

  plom::RectTransformer& RectTransformer() const { return *MapTouchArea->Get<plom::RectTransformer>(); }

  void Initialize(const WalkServices& services);

  // MobileCalibrationManager calls these functions when a step starts or ends.
  void StartMapPositionCalibration();
  void EndMapPositionCalibration();
  void StartPlomDirectionCalibration();
  void StartWalkDirectionCalibration();
  void StopWalkDirectionCalibration();

  // Shows the map with the location in the centre and the azimuth at the top. The azimuth is in degrees.
  void RenderMap(const GeoCoordinate& location, float azimuth, int zoomLvl, MapProvider mapProvider,
                 std::optional<Guid> customMapProvider, MapPositionPtr mapPositionController);
  void UpdateDebugState(std::shared_ptr<const DebugState> state) const;

  void OnFirstFrame() override;

 private:
  void SwitchScreenOrientation(ScreenOrientation orientation);
  void SwitchScreenToStep(CalibrationState state);
  void ResetDirectionCalibrationSettings();
  void UpdateCompass() const;
  void UpdateGnssMarkerPosition() const;

  MapPositionPtr _mapPositionController;
};

}  // namespace plom
