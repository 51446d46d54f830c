// The map screen. It shows the user's position and the placemarks round it. The user can search for places, open street
// pictures, and correct the scene's position and rotation.
#pragma once

#include "AdjustmentCalibrationSliderController.h"
#include "Company.h"
#include "FillingTimerController.h"
#include "GnssAccuracyBubblesController.h"
#include "GoogleStreetViewCoverageProvider.h"
#include "IPlacemarkSelector.h"
#include "ISceneReferenceFrame.h"
#include "IUserLocationManager.h"
#include "LocationSearchController.h"
#include "MapBubble.h"
#include "MapPlacemarkProvider.h"
#include "PersistentWarning.h"
#include "TileProvider.h"
#include "TransitionTableFsm.h"

namespace plom {

enum class MapState { Default, Adjustment, StreetView, LocationSearch };
PLOM_DESCRIBE_ENUM(MapState, Default, Adjustment, StreetView, LocationSearch)

enum class MapEvent {
  AdjustmentRequested,
  StreetViewRequested,
  AdjustmentFinished,
  StreetViewHideRequested,
  LocationSearchRequested,
  LocationSelected,
  LocationSearchCanceled
};
PLOM_DESCRIBE_ENUM(MapEvent, AdjustmentRequested, StreetViewRequested, AdjustmentFinished, StreetViewHideRequested,
                   LocationSearchRequested, LocationSelected, LocationSearchCanceled)

using UserPositionChangedEvent = Event<const GeoCoordinate&, float /*rotationDegrees*/>;
using StreetViewRequestedEvent = GeoEvent;

// Controls the map screen. Belongs to the screen's root object, and finds the widgets below it by their paths.
class MapManager : public Component {
 public:
  using State = MapState;

  MapManager();

  int ZoomLvl = 18;  // initial zoom level
  Ref<FillingTimerController> CloseButtonFillingTimerController, StreetViewFillingTimerController;
  Ref<plom::LocationSearchController> LocationSearchController;
  Ref<SceneObject> AdditionalDataContainer;  // overlay of the streets that have street pictures
  Ref<GnssAccuracyBubblesController> AccuracyBubbles;
  Ref<SceneObject> Compass;

  Event<> CloseMapRequested, MainMenuRequested, SceneLayersMenuRequested;
  UserPositionChangedEvent OnUserPositionChanged;  // the user has adjusted the scene on the map
  StreetViewRequestedEvent OnStreetViewRequested;

  // The application calls these functions. A new map provider takes effect when a new map is created, for example by
  // LoadMap().
  void LoadMap();  // creates a new map, centred on the user or on the place to which the user has moved the map
  void ShowMap();  // shows the existing map; if it was hidden, in MapState::Default
  void HideMap() { Object().SetActive(false); }
  void ShowMapControls();
  void HideMapControls();
  void SetGnss2DMarkerState(bool state) { _gnss2DMarker->SetActive(state); }
  void StartAdjustCalibration() { TriggerEvent(MapEvent::AdjustmentRequested); }
  MapProvider GetMapProvider() const { return _mapProvider; }
  void SetMapProvider(MapProvider mapProvider) { _mapProvider = mapProvider; }
  std::optional<Guid> GetCustomMapProvider() const { return _customMapProvider; }
  void SetCustomMapProvider(std::optional<Guid> mapProvider) { _customMapProvider = mapProvider; }
  void SetAccuracyVisible(bool state);
  void RemovePlacemark(const Guid& dataSourceId, const std::string& placemarkId);
  State CurrentState() const { return _fsm.GetCurrentState(); }

  // Handlers for taps on a placemark and on the buttons.
  void SelectPlacemark(SceneObject& placemarkObject);
  void MainMenuButtonClicked() { MainMenuRequested.Invoke(); }
  void SceneLayersMenuButtonClicked() { SceneLayersMenuRequested.Invoke(); }
  void SceneButtonClicked() { CloseMapRequested.Invoke(); }
  void SearchButtonClicked() { TriggerEvent(MapEvent::LocationSearchRequested); }
  void StreetViewButtonClicked();
  void UserPositionButtonClicked();
  void CloseAdjustCalibrationButtonClicked() { TriggerEvent(MapEvent::AdjustmentFinished); }

  void OnCreated() override;
  void OnEnabled() override;
  void OnDisabled() override;

 private:
  using Fsm = TransitionTableFsm<MapEvent, MapState, MapManager>;

  void BuildStateMachine();
  void AddListeners();
  void TriggerEvent(MapEvent event) { _fsm.TriggerEvent(event, false); }
  RectTransformer& MapRectTransformer() const;
  TransformGesture& MapGesture() const { return *MapRectTransformer().Object().Get<TransformGesture>(); }
  float MapRotation() const { return MapRectTransformer().RotationTransform->LocalEuler().z; }

  bool IsSceneCalibrated() const;
  GeoCoordinate UserPosition() const;
  GeoCoordinate CompanyPosition() const;
  GeoCoordinate PhonePositionFrom(const GnssData& fix) const;
  void ActivateMapIfHidden();
  void InitializeMap(const GeoCoordinate& location);
  void CentreViewOn(const GeoCoordinate& place);
  void StartWaitingForFirstFix();
  Routine MoveSceneToFirstFix();
  void OnNewFix(const GnssData& fix);
  void MoveSceneToFix(const GnssData& fix) const;
  void StartUpdatingMarkers();
  void UpdateUserPosition();
  void UpdateGnssMarkerPosition();
  void UpdateColorUserPositionButton();
  void UpdateMissingPlacemarksWarning();

  void ActivateAdjustmentScreen();
  void DisableAdjustmentScreen();
  void SliderValueChanged(float newRotation);
  void ReportAdjustment();
  void ShowSearchBar();
  void HideSearchBar();
  void LocationSelected(const GeoCoordinate& coordinate);
  void UpdatePinPosition();
  void LocationSearchCanceled();
  void LoadStreetViewCoverage();
  void UnloadStreetViewCoverage();
  void LeaveStreetView();
  void StreetViewLocationSelected(const Vector2& screenCoordinates);
  Routine RequestStreetPicture(GeoCoordinate place);

  const LogPtr _log;
  Fsm _fsm;
  RoutineHandle _fsmRoutine, _firstFixRoutine, _streetViewRoutine;
  MapPositionPtr _mapPositionController;
  Ref<MapPlacemarkProvider> _mapPlacemarkProvider;
  Ref<TileProvider> _tileProvider;
  Ref<IUserLocationManager> _userLocationManager;
  Ref<SceneObject> _player, _gnss2DMarker, _positionPin, _pinLabel, _adjustmentCalibration, _toolbar, _searchButton;
  Ref<Graphic> _userPositionIcon;
  Ref<MapBubbleController> _bubble;
  std::unique_ptr<GoogleStreetViewCoverageProvider> _additionalDataLoader;
  struct {
    GeoCoordinate MapCentre;
    float MapRotation = 0;
    // The camera's position and heading. They are in world coordinates, so a correction of the scene does not change
    // them.
    Vector3 CameraPositionWithoutJumps{0};
    float CameraHeading = 0;
    double AdjustmentStartedAt = 0;  // monotonic seconds
  } _adjustmentStart;
  MapProvider _mapProvider = MapProvider::ArcGis;
  std::optional<Guid> _customMapProvider;
  GeoCoordinate _pinPosition;  // the place that the user has selected in the search
  // The monotonic time, in seconds, since which placemarks in view have been missing. Empty if none are missing.
  std::optional<double> _placemarksMissingSince;
  PersistentWarning _missingPlacemarksWarning;
  bool _accuracyVisible = false;
  bool _areControlsVisible = true;  // false while a card or menu is over the map
  // True if the user has moved the view since the map was shown. The first fix then does not move the view.
  bool _hasUserMovedView = false;
  bool _isSceneAdjusted = false;  // the user has adjusted the scene, so fixes no longer move it
};

void BuildMapScreen(SceneObject& root);

}  // namespace plom
