// The map's screen: where the user is, what lies round him, and from there on to a searched place, a street's pictures
// or the scene.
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

using UserPositionChangedEvent = Event<const GeoCoordinate&, float /*turnedByDegrees*/>;
using StreetViewRequestedEvent = GeoEvent;

// On the root of the screen. It looks up its parts by their paths.
class MapManager : public Component {
 public:
  using State = MapState;

  MapManager();

  int ZoomLvl = 18;  // at which the map begins
  Ref<FillingTimerController> CloseButtonFillingTimerController, StreetViewFillingTimerController;
  Ref<plom::LocationSearchController> LocationSearchController;
  Ref<SceneObject> AdditionalDataContainer;  // of the pictures that show where there are street pictures
  Ref<GnssAccuracyBubblesController> AccuracyBubbles;
  Ref<SceneObject> Compass;

  Event<> CloseMapRequested, MainMenuRequested, SceneLayersMenuRequested;
  UserPositionChangedEvent OnUserPositionChanged;  // by hand, on the map
  StreetViewRequestedEvent OnStreetViewRequested;

  // What the application does. The providers take effect with the next load.
  void LoadMap();  // anew, around the user, or where he has moved it
  void ShowMap();  // as it was left, in its normal state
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

  // What the user does.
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
  void ListenToControls();
  void TriggerEvent(MapEvent event) { _fsm.TriggerEvent(event, false); }
  RectTransformer& Transformer() const;
  TransformGesture& MapGesture() const { return *Transformer().Object().Get<TransformGesture>(); }
  float MapTurn() const { return Transformer().RotationTransform->LocalEuler().z; }

  bool HasScenePlace() const;
  GeoCoordinate PlaceOfUser() const;
  GeoCoordinate DefaultPlace() const;
  GeoCoordinate PlaceOf(const GnssData& fix) const;
  void Open();
  void InitializeMap(const GeoCoordinate& location);
  void GoTo(const GeoCoordinate& place);
  void FindFirstPlace();
  Routine ReadFirstFix();
  void FollowFix(const GnssData& fix);
  void PlaceScene(const GnssData& fix) const;
  void StartUpdates();
  void UpdateUserPosition();
  void UpdateGnssMarkerPosition();
  void UpdateColorUserPositionButton();
  void TellWhatIsMissing();

  void ActivateAdjustmentScreen();
  void DisableAdjustmentScreen();
  void SliderValueChanged(float newRotation);
  void TellAdjustment();
  void ShowSearchBar();
  void HideSearchBar();
  void LocationSelected(const GeoCoordinate& coordinate);
  void PlacePin();
  void LocationSearchCanceled();
  void LoadStreetViewCoverage();
  void UnloadStreetViewCoverage();
  void LeaveStreetView();
  void StreetViewLocationSelected(const Vector2& screenCoordinates);
  Routine CheckStreetView(GeoCoordinate place);

  const LogPtr _log;
  Fsm _fsm;
  RoutineHandle _fsmRoutine, _readingFix, _checkingStreetView;
  MapPositionPtr _mapPositionController;
  Ref<MapPlacemarkProvider> _mapPlacemarkProvider;
  Ref<TileProvider> _tileProvider;
  Ref<IUserLocationManager> _userLocationManager;
  Ref<SceneObject> _player, _gnss2DMarker, _positionPin, _pinName, _adjustmentCalibration, _toolbar, _searchButton;
  Ref<Graphic> _userPositionIcon;
  Ref<MapBubbleController> _bubble;
  std::unique_ptr<GoogleStreetViewCoverageProvider> _additionalDataLoader;
  struct {
    GeoCoordinate Middle;  // of the map
    float Turn = 0;
    Vector3 PositionWithoutJumps{0};  // in the world, as the scene may be set right meanwhile
    float CameraHeading = 0;
    double Seconds = 0;  // monotonic
  } _adjustedFrom;
  MapProvider _mapProvider = MapProvider::ArcGis;
  std::optional<Guid> _customMapProvider;
  GeoCoordinate _pinnedPlace;           // that was searched
  std::optional<double> _missingSince;  // monotonic seconds, while pipes may be missing in view
  PersistentWarning _ofMissing;
  bool _accuracyVisible = false;
  bool _areControlsShown = true;  // no card or menu lies over the map
  bool _isViewTouched = false;    // since the map was shown: no late fix moves it then
  bool _isAdjusted = false;       // by hand, so that no fix knows better
};

void BuildMapScreen(SceneObject& root);

}  // namespace plom
