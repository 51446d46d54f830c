// The calibration's screen: shows its map and the controls of the step that the calibration is in.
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
  static constexpr float INITIAL_SCALE = 6;  // of the map, whenever a step begins

  Ref<CalibrationPlacemarkProvider> Placemarks;
  Ref<RectTransform> InitialApproximateCoordinatesPlane;  // where the user is, more or less
  Ref<WorldDirectionCalibrationController> DirectionCalibrationController;
  Ref<GnssAccuracyBubblesController> AccuracyBubbles;
  Ref<SceneObject> TransformManipulatorsRoot;  // has the map's gestures, and its transformers
  Ref<plom::TileProvider> TileProvider;
  Ref<LocationMarkerVisualAdapter> LocationMarkerAdapter;
  Ref<MapMaskVisualAdapter> MapMaskAdapter;
  Ref<SceneObject> Compass, Gnss2DMarker;
  Ref<ToolbarVisualAdapter> ToolbarAdapter;

  plom::RectTransformer& RectTransformer() const { return *TransformManipulatorsRoot->Get<plom::RectTransformer>(); }

  void Initialize(const WalkServices& services);

  // The steps.
  void StartMapPositionCalibration();
  void EndMapPositionCalibration();
  void StartPlomDirectionCalibration();
  void StartWalkDirectionCalibration();
  void StopWalkDirectionCalibration();

  // With the place in the middle, turned by the azimuth.
  void RenderMap(const GeoCoordinate& location, float azimuth, int zoomLvl, MapProvider mapProvider,
                 std::optional<Guid> customMapProvider, MapPositionPtr mapPositionController);
  void UpdateDebugState(std::shared_ptr<const DebugState> state) const;

  void OnFirstFrame() override;

 private:
  void SwitchScreenOrientation(ScreenOrientation orientation);
  void ShowStep(CalibrationState state);
  void ResetDirectionCalibrationSettings();
  void UpdateCompass() const;
  void UpdateGnssMarkerPosition() const;

  MapPositionPtr _mapPositionController;
};

}  // namespace plom
