#include "MobileCalibrationManager.h"

#include "CheckTracking.h"
#include "Clock.h"
#include "Constants.h"
#include "Engine.h"
#include "ExecutionContext.h"
#include "GnssDataExtensions.h"
#include "GpsUtils.h"
#include "Localisation.h"
#include "LocateUser.h"
#include "NotifyUser.h"
#include "PhoneLocator.h"
#include "PositionAccuracyManager.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "Telemetry.h"
#include "ThrowIfEmpty.h"
#include "TrackingWatch.h"

namespace plom {
namespace {

constexpr double INITIAL_COORDINATES_ACCURACY_IN_METERS = 10;
constexpr double NEAR_METRES = 3000;  // so far the map moves without being drawn anew

// Of how far he has gone since it was measured, a guess may be all that is known.
bool TellsPhone(const GnssData& fix) {
  return SingletonOf<PhoneLocator>().IsPhoneLocated() && fix.MeasuredAt >= SingletonOf<TrackingWatch>().TrackedSince();
}

std::string TextOf(const Vector3& vector) { return Format("({0:F1}, {1:F1}, {2:F1})", vector.x, vector.y, vector.z); }

}  // namespace

MobileCalibrationManager::MobileCalibrationManager()
    : _log(LogManager::GetLogger<MobileCalibrationManager>()), _fsm(this, State::Idle, "MobileCalibrationManager") {}

void MobileCalibrationManager::Init(const CalibrationServices& services) {
  ThrowIfEmpty(services.AntennaOffsetDetector, "detector");
  ThrowIfEmpty(services.TimeMachine, "timeMachine");
  ThrowIfEmpty(services.ApplicationOptionsManager, "applicationOptionsManager");
  _services = services;
  _gnssManager = &SingletonOf<IGnssManager>();
  _userLocationManager = &SingletonOf<IUserLocationManager>();

  const ApplicationOptionsViewModel options = services.ApplicationOptionsManager->GetOptions();
  _directionCalibration = options.DirectionCalibration;
  _gnssMode = Controller->ToolbarAdapter->CurrentGnssMode = options.GnssMode;
  ReadMapOptions();
  CalibrationMenuOptionsController->Initialize(services.ApplicationOptionsManager);
  CalibrationMenuOptionsController->MapProviderChangedEvent.AddListener(this, [this](MapProvider) { RebuildMap(); });
  Controller->Initialize({.GnssManager = _gnssManager.Get(),
                          .NotificationManager = &SingletonOf<INotificationManager>(),
                          .SceneManager = &SingletonOf<ISceneManager>(),
                          .NtpProvider = &SingletonOf<INtpProvider>(),
                          .TimeMachine = services.TimeMachine,
                          .AntennaOffsetDetector = services.AntennaOffsetDetector,
                          .DebugState = services.DebugState});
  Controller->DirectionCalibrationController->DetectedDirectionEvent.AddListener(
      this, &MobileCalibrationManager::DirectionDetected);
  Controller->TransformManipulatorsRoot->Get<TransformGesture>()->TransformStarted.AddListener(this, [this] {
    _isMapTouched = true;
    const bool zooms = Controller->TransformManipulatorsRoot->Get<TransformGesture>()->Pointers().size() > 1;
    if (!_fsm.IsInState(State::MapPositionCalibration) || zooms) return;  // he looks closer, or turns it
    _isPlaceKnown = _isWorthMoreThanFix = true;
    _confirmed.reset();
  });
  Controller->TransformManipulatorsRoot->Get<TransformGesture>()->TransformCompleted.AddListener(this, [this] {
    if (_isPlaceKnown && _isWorthMoreThanFix)
      SingletonOf<PhoneLocator>().OnLocationPreviewed(_mapPositionController->GetCurrentGeoCoordinates());
  });
  // He may have driven on meanwhile, or only answered a call.
  SingletonOf<TrackingWatch>().OriginChanged.AddListener(this, [this] {
    _isMapTouched = _isPlaceKnown = false;
    _confirmed.reset();
    _calibrationResult.IsPlaceKnown = _calibrationResult.IsHeadingKnown = false;  // "Done" may wait to be heard
    Controller->MapMaskAdapter->FollowCompass();
    if (_fsm.IsInState(State::WalkDirectionCalibration)) Controller->DirectionCalibrationController->Reset();
  });
  SingletonOf<TrackingWatch>().RelocalisationFailed.AddListener(this,
                                                                [this] { _isMapTouched = _isPlaceKnown = false; });
  if (services.LocationCorrectors && services.GnssBubbleStateController) {
    Controller->AccuracyBubbles->Initialize(*services.LocationCorrectors, options.MeasurementSystem,
                                            services.GnssBubbleStateController);
    Controller->AccuracyBubbles->SetAccuracyBubblesVisible(options.IsAccuracyGnssInfoEnabled);
  }
  if (_gnssMode == GnssMode::ExternalOnly) {
    _gnssManager->OnNewGnss.AddListener(this, &MobileCalibrationManager::StickToGps);
    _receiverHeardAt = CurrentClock().MonotonicSeconds();
    constexpr double PERIOD = 0.2;  // seconds
    StartTimer("TellOfReceiver", PERIOD, PERIOD, [this] { TellOfReceiver(); });
  }
  BuildStateMachine();
}

void MobileCalibrationManager::BuildStateMachine() {
  const auto menu = [](void (CalibrationMenuController::*action)()) {
    return [action](MobileCalibrationManager& manager) { (*manager.Controller.*action)(); };
  };
  using Menu = CalibrationMenuController;
  _fsm.CreateState(State::Idle);
  _fsm.CreateState(State::MapPositionCalibration)
      .Enter(menu(&Menu::StartMapPositionCalibration))
      .Exit(menu(&Menu::EndMapPositionCalibration));
  _fsm.CreateState(State::PlomDirectionCalibration).Enter([](MobileCalibrationManager& manager) {
    manager.Controller->StartPlomDirectionCalibration();
    if (FindHeadingSource() == HeadingSource::Scene) manager._confirmed.reset();  // it knows his way until now better
  });
  _fsm.CreateState(State::WalkDirectionCalibration)
      .Enter(menu(&Menu::StartWalkDirectionCalibration))
      .Exit(menu(&Menu::StopWalkDirectionCalibration));
  _fsm.CreateState(State::Exit).Enter(&MobileCalibrationManager::FinishCalibration);

  const auto tell = [](std::string_view event) {
    return [event](MobileCalibrationManager&) { Telemetry::Instance().Send(event); };
  };
  _fsm.AddTransition(State::Idle, Event::PositionCalibration, State::MapPositionCalibration);
  _fsm.AddTransition(State::Idle, Event::WalkDirectionCalibration, State::WalkDirectionCalibration);
  _fsm.AddTransition(State::Idle, Event::PlomDirectionCalibration, State::PlomDirectionCalibration);
  _fsm.AddTransition(State::MapPositionCalibration, Event::CalibrationSkiped, State::Exit);
  _fsm.AddTransition(State::MapPositionCalibration, Event::PositionsConfirmed, State::PlomDirectionCalibration,
                     tell(Constants::TelemetryEvents::CALIBRATION_CONFIRM_POSITION));
  _fsm.AddTransition(State::PlomDirectionCalibration, Event::WalkDirectionCalibration, State::WalkDirectionCalibration);
  _fsm.AddTransition(State::PlomDirectionCalibration, Event::PositionCalibration, State::MapPositionCalibration,
                     tell(Constants::TelemetryEvents::CALIBRATION_RETURN_TO_POSITION));
  _fsm.AddTransition(State::WalkDirectionCalibration, Event::PlomDirectionCalibration, State::PlomDirectionCalibration);
  for (const State step : {State::PlomDirectionCalibration, State::WalkDirectionCalibration})
    for (const Event end : {Event::CalibrationSkiped, Event::CalibrationFinished})
      _fsm.AddTransition(step, end, State::Exit);
  StartRoutine(_fsm.StartFsm());
}

// A company may have given up the provider that was chosen.
void MobileCalibrationManager::ReadMapOptions() {
  const ApplicationOptionsViewModel options = _services.ApplicationOptionsManager->GetOptions();
  const auto& offered = ExecutionContext::Instance().ActiveCompany()->CustomMapTilesProviders;
  const bool isOffered = options.CustomMapProvider && std::ranges::any_of(offered, [&](const auto& provider) {
                           return Guid::Parse(provider.first) == options.CustomMapProvider;
                         });
  _mapProvider = options.MapProvider;
  _customMapProvider = isOffered ? options.CustomMapProvider : std::nullopt;
}

// ---- the start ----

MobileCalibrationManager::Event MobileCalibrationManager::GetCalibrationEvent() const {
  if (_gnssMode != GnssMode::ExternalOnly) return Event::PositionCalibration;
  return _directionCalibration == DirectionCalibration::Walk ? Event::WalkDirectionCalibration
                                                             : Event::PlomDirectionCalibration;
}

void MobileCalibrationManager::StartCalibration(bool isFirstCalibration) {
  _isFirstCalibration = isFirstCalibration;
  const LocationEstimate estimate = LocateUser();
  const bool hasScene = !isFirstCalibration || estimate.Source == LocationSource::Scene;
  _isPlaceKnown = hasScene && estimate.Source != LocationSource::None;
  _isWorthMoreThanFix = hasScene && estimate.Source != LocationSource::Gnss;
  Begin(hasScene ? estimate.Place.IgnoreAltitude() : FindCompanyLocation().value_or(GeoCoordinate()),
        static_cast<float>(FindUserHeading()));
  StartRoutine(FollowPhone());
  StartRoutine(FollowSteps());
  TriggerEvent(GetCalibrationEvent());
}

void MobileCalibrationManager::TellStart(const GeoCoordinate& place) {
  Telemetry::Instance().Send(Constants::TelemetryEvents::CALIBRATION_START, {{"location", ToText(place)}});
  _log->LogInfoFormat("StartCalibration coordinates {0}", place);
}

void MobileCalibrationManager::Begin(const GeoCoordinate& place, float azimuth) {
  TellStart(place);
  RenderCalibrationMap(place, azimuth);
  UpdateApproximatePlace(place);
}

// Just after it has woken up the phone does not know its place yet, and he may drive on while the screen is open.
Routine MobileCalibrationManager::FollowPhone() {
  constexpr double PERIOD = 0.5;                             // seconds
  while (_fsm.IsInState(State::Idle)) co_yield NextFrame{};  // the first step begins with a map that faces north
  for (bool isStartTold = !_isFirstCalibration;; co_yield Seconds{PERIOD}) {
    const GnssData fix = _gnssManager->ReadGnss();
    if (!fix.IsValid()) continue;
    if (!std::exchange(isStartTold, true)) TellStart(PlaceOfUser(fix));
    if (!_isMapTouched && IsMapShown()) FollowTo(fix);
  }
}

// He may step aside while he looks for his place, and while he turns the map. It goes with him, as it lies at last.
Routine MobileCalibrationManager::FollowSteps() {
  for (;; co_yield NextFrame{}) {
    const bool isMoved = Controller->RectTransformer().State() != TransformerState::Idle;  // by his finger
    if (!IsMapShown() || isMoved || !IsTrackingUsable()) continue;
    const Vector3 here = SingletonOf<TrackingWatch>().PositionWithoutJumps();
    if (!_confirmed) _confirmed = {_mapPositionController->GetCurrentGeoCoordinates(), here};
    const bool isTurning = _fsm.IsInState(State::PlomDirectionCalibration);
    const float heading = isTurning ? MapTurn() : static_cast<float>(FindUserHeading());
    const Vector3 way = FromEuler({0, heading - MainCamera().Heading(), 0}) * (here - _confirmed->PositionWithoutJumps);
    CentreMap(*_mapPositionController, Controller->RectTransformer(),
              _confirmed->Place + GpsUtils::ConvertMetersToGeodetic(way.z, way.x, 0, _confirmed->Place.Latitude));
  }
}

// Where the scene can be trusted, the user has a better place to begin with. A receiver that he has left may only tell
// where it lies: that is better than nothing.
void MobileCalibrationManager::FollowTo(const GnssData& fix) {
  if (!_isFirstCalibration && LocateUser().Source == LocationSource::Scene) return;
  const GeoCoordinate place = PlaceOfUser(fix);
  const double way = GpsUtils::GetDistance(_mapPositionController->GetCurrentGeoCoordinates(), place);
  const auto& phone = SingletonOf<PhoneLocator>();
  const double link = phone.IsReceiverOverridden() ? LeftReceiverDetector::LINK_RANGE : 0;
  const bool isElsewhere = TellsPhone(fix) && way > ErrorBound(fix) + phone.MaxDistanceSince(fix) + link;
  if (!isElsewhere && (_isPlaceKnown || _isWorthMoreThanFix)) return;
  const float heading = SingletonOf<ICompassManager>().GetCurrentCompassTrueHeading();  // by now it is awake
  Find(place, heading, TellsPhone(fix));
  if (!_fsm.IsInState(State::PlomDirectionCalibration))
    Controller->RectTransformer().RotationTransform->SetLocalEuler({0, 0, heading});
}

// ---- the map ----

GeoCoordinate MobileCalibrationManager::PlaceOfUser(const GnssData& fix, double heading) const {
  return SingletonOf<PhoneLocator>().LocatePhone(fix, heading).IgnoreAltitude();
}

// Which way he looks, the map that he turns knows best.
GeoCoordinate MobileCalibrationManager::PlaceOfUser(const GnssData& fix) const {
  return PlaceOfUser(fix, _fsm.IsInState(State::PlomDirectionCalibration) ? MapTurn() : FindUserHeading());
}

float MobileCalibrationManager::MapTurn() const {
  return Controller->RectTransformer().RotationTransform->LocalEuler().z;
}

void MobileCalibrationManager::RenderCalibrationMap(const GeoCoordinate& location, float azimuth) {
  const TileId tile = TileId::CoordinateToTileId(location, ZoomLvl);
  _mapPositionController = std::make_shared<MapPositionController>(MapTile::GetMercatorBounds(tile).Center, ZoomLvl,
                                                                   Controller->RectTransformer());
  Controller->RenderMap(location, azimuth, ZoomLvl, _mapProvider, _customMapProvider, _mapPositionController);
}

// A circle of ten metres around it.
void MobileCalibrationManager::UpdateApproximatePlace(const GeoCoordinate& place) {
  _currentApproximateCoordinates = place;
  const GeoCoordinate way =
      GpsUtils::ConvertMetersToGeodetic(0, INITIAL_COORDINATES_ACCURACY_IN_METERS, 0, place.Latitude);
  const Vector2 middle = _mapPositionController->GeoToLocalCoordinates(place);
  const Vector2 edge = _mapPositionController->GeoToLocalCoordinates(place + way);
  Controller->InitialApproximateCoordinatesPlane->SetSizeDelta(Vector2(2 * glm::distance(middle, edge)));
  Controller->InitialApproximateCoordinatesPlane->Object().SetLocalPosition(Vector3(middle, 0));
}

void MobileCalibrationManager::RebuildMap() {
  ReadMapOptions();
  const GeoCoordinate middle = _mapPositionController->GetCurrentGeoCoordinates();
  RenderCalibrationMap(middle, MapTurn());
  UpdateApproximatePlace(middle);
}

void MobileCalibrationManager::ConfirmPositionButtonClicked() {
  _isMapTouched = true;
  TriggerEvent(Event::PositionsConfirmed);
}

void MobileCalibrationManager::DoneButtonClicked() {
  if (CheckTracking()) return CalibrationFinished();
  Controller->MapMaskAdapter->ResumeMapRotation();
  _askingAgain.Stop();
  _askingAgain = StartRoutine(AskAgainOnceTracking());
}

// He may have turned meanwhile: where the map lay then means nothing any more.
Routine MobileCalibrationManager::AskAgainOnceTracking() {
  co_yield Until{&IsTrackingUsable};
  if (_fsm.IsInState(State::PlomDirectionCalibration))
    NotifyUser(NotificationType::Info, "Calibration/tracking_is_back");
}

// Without a fix it leads to where he is believed to be, and the first one still leads on.
void MobileCalibrationManager::GpsButtonClicked() {
  if (!IsMapShown()) return;
  const float heading = SingletonOf<ICompassManager>().GetCurrentCompassTrueHeading();
  const GnssData fix = _gnssManager->ReadGnss();
  if (fix.IsValid()) {
    _isMapTouched = true;
    return Find(PlaceOfUser(fix), heading, TellsPhone(fix));
  }
  const LocationEstimate estimate = LocateUser();
  Find(estimate.Place.IgnoreAltitude(), heading, estimate.Source != LocationSource::None);
}

void MobileCalibrationManager::DefaultCoordinatesButtonClicked() {
  const auto place = FindCompanyLocation();
  if (!place) return;
  _isMapTouched = true;
  _isPlaceKnown = _isWorthMoreThanFix = false;
  SingletonOf<PhoneLocator>().OnPreviewCancelled();
  GoTo(*place, 0);
  UpdateApproximatePlace(_currentApproximateCoordinates);
}

void MobileCalibrationManager::StickToGps(const GnssData& fix) {
  if (IsMapShown() && fix.IsValid()) Find(PlaceOfUser(fix), 0, true);
}

bool MobileCalibrationManager::IsMapShown() const {
  return _fsm.IsInState(State::MapPositionCalibration) || _fsm.IsInState(State::PlomDirectionCalibration);
}

void MobileCalibrationManager::Find(const GeoCoordinate& place, float azimuth, bool isPlaceKnown) {
  GoTo(place, azimuth);
  UpdateApproximatePlace(place);
  _isPlaceKnown = isPlaceKnown;
  _isWorthMoreThanFix = false;
  SingletonOf<PhoneLocator>().OnPreviewCancelled();
}

// Far away the map is drawn anew, and turned; but not where the user turns it himself.
void MobileCalibrationManager::GoTo(const GeoCoordinate& target, float azimuth) {
  _confirmed.reset();
  if (_mapPositionController->GetCurrentGeoCoordinates().Equals(target, NEAR_METRES))
    return CentreMap(*_mapPositionController, Controller->RectTransformer(), target);
  RenderCalibrationMap(target, _fsm.IsInState(State::PlomDirectionCalibration) ? MapTurn() : azimuth);
}

// ---- the receiver ----

// One that is off does not come by waiting.
void MobileCalibrationManager::TellOfReceiver() {
  constexpr double LONGEST_SEARCH = 30;  // seconds
  const double now = CurrentClock().MonotonicSeconds();
  if (_gnssManager->GetStatus() != GnssStatus::Disconnected) _receiverHeardAt = now;
  if (std::min(now - _receiverHeardAt, Engine::Current().SecondsInForeground()) >= LONGEST_SEARCH)
    return _ofReceiver.Show(Format(Localise("SystemMessages/notice_with_advice"),
                                   Localise("SystemMessages/receiver_is_silent"),
                                   Localise("SystemMessages/find_other_receiver")));
  const bool isAwaited = Controller->DirectionCalibrationController->IsWaitingForReceiver();
  _ofReceiver.Show(isAwaited ? Localise("Calibration/wait_for_receiver") : "");
}

// ---- the end ----

void MobileCalibrationManager::SkipButtonClicked() {
  if (!_isFirstCalibration && LocateUser().Source == LocationSource::Scene) return CloseButtonClicked();  // it is right
  const SceneObject& camera = MainCamera();
  _calibrationResult = {.GnssData = {.Location = FindCompanyLocation().value_or(GeoCoordinate())},
                        .UserPosition = camera.Position(),
                        .UserRotation = camera.Euler(),
                        .IsPlaceKnown = false,
                        .IsHeadingKnown = false};
  if (_gnssMode == GnssMode::Internal)  // no receiver will put the scene right
    NotifyUser(NotificationType::Warning, "SystemMessages/calibration_skipped");
  TriggerEvent(Event::CalibrationSkiped);
}

void MobileCalibrationManager::DirectionDetected(double azimuth, const GnssData& fix) {
  _azimut = azimuth;
  _walkedTo = PlaceOfUser(fix, azimuth);
  _isPlaceKnown = true;
  CalibrationFinished();
}

// Where the phone has him just there, it could have told no better place.
bool MobileCalibrationManager::IsConfirmedByPhone() const {
  const GnssData fix = _gnssManager->ReadGnss();
  return fix.IsValid() && TellsPhone(fix) &&
         GpsUtils::GetDistance(GetPosition(), PlaceOfUser(fix)) <= fix.MetaInfo.HorizontalAccuracyOrStub();
}

void MobileCalibrationManager::CalibrationFinished() {
  const SceneObject& camera = MainCamera();
  const bool isHeadingKnown = _fsm.IsInState(State::WalkDirectionCalibration) ||
                              Controller->MapMaskAdapter->IsTurnedByUser() ||
                              FindHeadingSource() != HeadingSource::None;
  _calibrationResult = {.GnssData = {.Location = GetPosition(), .Azimuth = GetAzimut()},
                        .UserPosition = camera.Position(),
                        .UserRotation = camera.Euler(),
                        .IsPlaceKnown = _isPlaceKnown || IsConfirmedByPhone(),
                        .IsHeadingKnown = isHeadingKnown};
  TriggerEvent(Event::CalibrationFinished);
}

GeoCoordinate MobileCalibrationManager::GetPosition() const {
  if (_fsm.IsInState(State::WalkDirectionCalibration)) return _walkedTo;
  if (_fsm.IsInState(State::PlomDirectionCalibration)) return _mapPositionController->GetCurrentGeoCoordinates();
  throw std::logic_error("Undefined calibration state");
}

double MobileCalibrationManager::GetAzimut() const {
  return _fsm.IsInState(State::WalkDirectionCalibration) ? _azimut : MapTurn();
}

void MobileCalibrationManager::FinishCalibration() {
  const CalibrationResult result = _calibrationResult;  // whoever hears of it may close the screen
  const GnssMode mode = _gnssMode;
  OnCalibrationFinished.Invoke(result);
  Telemetry::Instance().Send(Constants::TelemetryEvents::CALIBRATION_END,
                             {{"location", ToText(result.GnssData.Location)},
                              {"azimuth", Format("{0:0.000}", result.GnssData.Azimuth)},
                              {"userPosition", TextOf(result.UserPosition)},
                              {"userRotation", TextOf(result.UserRotation)},
                              {"gnssModeValue", std::to_string(static_cast<int>(mode))},
                              {"gnssMode", ToText(mode)}});
}

void MobileCalibrationManager::OnDisabled() {
  _ofReceiver.Hide();
  if (auto* phone = FindComponent<PhoneLocator>()) phone->OnPreviewCancelled();
  if (Controller) Controller->MapMaskAdapter->ForceStopAllActions();  // else it goes, too
}

}  // namespace plom
