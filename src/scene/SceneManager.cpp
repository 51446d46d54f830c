#include "SceneManager.h"

#include "BimModelsLoader.h"
#include "Camera.h"
#include "Clock.h"
#include "Constants.h"
#include "ExecutionContext.h"
#include "GpsUtils.h"
#include "Localisation.h"
#include "LogManager.h"
#include "Phone.h"
#include "PlacemarkMobileClicker.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "System.h"
#include "Telemetry.h"
#include "UserLocationManager.h"
#include "VectorExtensions.h"

namespace plom {
namespace {

constexpr const char* AUTO_LOAD_TIMER = "CheckAutoLoad";
constexpr const char* TAGS_TIMER = "LoadTagsAgain";
constexpr double AUTO_LOAD_SECONDS = 1;
constexpr double SECONDS_AFTER_FAILED_LOAD = 10;
constexpr double MOST_SECONDS_FOR_TAGS = 10;
constexpr double METRES_BETWEEN_WARNINGS = 45;
constexpr float OCCLUSION_RADIUS = 75;  // metres

// The user may have chosen others since the load began.
std::vector<Guid> LayersNow(const SceneLoadRequest& request) {
  const SceneLayersOptions chosen = SingletonOf<ISceneLayersManager>().GetSceneLayersOptions();
  const bool isSameTeam = chosen.IsForTeam(request.Layers.CompanyId(), request.Layers.TeamSlug());
  return (isSameTeam ? chosen : request.Layers).ActiveSceneLayers(LayersGroup::All);
}

}  // namespace

SceneManager::SceneManager(std::shared_ptr<const ILandscapeApiFacade> landscapeApiFacade)
    : _landscapeApiFacade(std::move(landscapeApiFacade)), _log(LogManager::GetLogger<SceneManager>()) {}

void SceneManager::OnCreated() {
  SceneObject* dynamicObjects = FindObject(Constants::ROOT);
  if (!dynamicObjects)
    throw std::runtime_error("Can't find root of the scene. DynamicObjects game object is expected.");
  _sceneRoot = SceneObject::Create("SceneOrigin", dynamicObjects);
  ListenForTaps(*_sceneRoot);
  _ellipsoidalRoot = SceneObject::Create("Ellipsoidal", &*_sceneRoot);
  _ellipsoidalPlacemarksRoot = SceneObject::Create("Placemarks", &*_ellipsoidalRoot);
  _ellipsoidalBimRoot = SceneObject::Create("BimModels", &*_ellipsoidalRoot);
  _landscapeRelatedRoot = SceneObject::Create("LandscapeRelated", &*_sceneRoot);
  _landscapeRelatedPlacemarksRoot = SceneObject::Create("Placemarks", &*_landscapeRelatedRoot);
  _tagsRoot = SceneObject::Create("Tags", &*_landscapeRelatedRoot);
  _projectionsRoot = SceneObject::Create("Projections", &*_landscapeRelatedRoot);
  _landscapeRelatedBimRoot = SceneObject::Create("BimModels", &*_landscapeRelatedRoot);
  for (SceneObject* moved : {&*_sceneRoot, &*_ellipsoidalRoot, &*_landscapeRelatedRoot}) moved->CarryAll();

  _userLocationManager = &SingletonOf<UserLocationManager>();
  _userLocationManager->Init(this);
  _placemarksManager = &SingletonOf<PlacemarksManager>();
  _bimModelsLoader = &SingletonOf<BimModelsLoader>();
  _tags = &Object().Add<SceneTags>();
  _tags->Initialize(*this);
  _landscape = &Object().Add<LandscapeProvider>();
  _landscape->Initialize(_landscapeApiFacade, *_userLocationManager, *_landscapeRelatedRoot, *_ellipsoidalRoot);
  _landscape->TilesAdded.AddListener(this, [this] {
    FollowGround();
    _onSurfaceModeChanged.Invoke();
  });
}

void SceneManager::OnFirstFrame() {
  _notificationManager = FindComponent<INotificationManager>();
  SetGlobalFloat("GlobalOcclusionRadius", OCCLUSION_RADIUS);
  if (!FindGlobal("GlobalTransparency")) SetGlobalFloat("GlobalTransparency", 1);
}

// ---- loading ----

// Offline all loads fail for as long as the user walks.
void SceneManager::TellFailure(const std::exception_ptr& failure) {
  if (_failures.IsNews(MessageOf(failure))) _log->LogException(failure);
}

RoutineOf<bool> SceneManager::LoadSceneAfterProcessesStop(SceneLoadRequest request) {
  bool hasAll = false;
  {
    const Task<bool> loading(LoadScene(std::move(request), HoldOverlay(Loader)));
    StopAllRoutines();
    const RoutineHandle running = RunCoroutine(loading, *this);
    while (!loading.IsCompleted() && running.IsRunning()) co_yield NextFrame{};  // until another load takes its place
    if (loading.IsFaulted()) TellFailure(loading.Exception());
    hasAll = loading.IsCompleted() && !loading.IsFaulted() && loading.Result();
  }  // a failed load lets go of the overlay
  co_yield hasAll;
}

RoutineOf<bool> SceneManager::LoadScene(SceneLoadRequest request, std::shared_ptr<void> overlay) {
  CancelTimer(AUTO_LOAD_TIMER);
  CancelTimer(TAGS_TIMER);
  _log->LogInfoFormat("Start load scene {0} {1}", request.CompanySlug, request.StartLocation);
  CleanScene();
  // At once, not when its terrain is there: until then the user's place would be wrong for all who ask or correct it.
  PlaceSceneRoot(request.AzimuthDegrees, request.InitialUserPosition, request.InitialUserRotationAngles);
  _placemarksManager->ExpectLoad(request.StartLocation);

  const auto ground = AsTask(LoadGround(request.CompanySlug, request.StartLocation));
  co_yield ground.Run();
  const bool hasTerrain = ground.Result();

  Telemetry::Instance().Send(Constants::TelemetryEvents::SCENE_START_PLACEMARKS_LOAD);
  const auto rendering = AsTask(_placemarksManager->RenderPlacemarks(
      request.CompanySlug, request.TeamSlug, request.StartLocation, request.StartLocation, LayersNow(request)));
  co_yield rendering.Run();
  if (rendering.IsFaulted()) TellFailure(rendering.Exception());
  Telemetry::Instance().Send(Constants::TelemetryEvents::SCENE_FINISH_PLACEMARKS_LOAD);

  // The scene can be used before its tags and models have come, which may take minutes: until a load has ended, nothing
  // corrects the user's place.
  LoadTags(request.CompanySlug, request.TeamSlug, request.StartLocation);
  const double latest = CurrentClock().MonotonicSeconds() + MOST_SECONDS_FOR_TAGS;
  while (_loadingTags.IsRunning() && CurrentClock().MonotonicSeconds() < latest) co_yield NextFrame{};
  overlay = nullptr;
  _bimModelsLoader->LoadModelsAsync(request.CompanySlug, request.TeamSlug, request.StartLocation, LayersNow(request));
  _isClearScene = false;
  WatchUser(!rendering.IsFaulted());
  co_yield hasTerrain && !rendering.IsFaulted() && _placemarksManager->IsLastAnswerWhole();
}

RoutineOf<bool> SceneManager::LoadGround(std::string companySlug, GeoCoordinate location) {
  Telemetry::Instance().Send(Constants::TelemetryEvents::SCENE_START_LANDSCAPE_LOAD);
  const auto terrain = AsTask(_landscape->InitialLoad(companySlug, location));
  co_yield terrain.Run();
  if (terrain.IsFaulted()) TellFailure(terrain.Exception());
  Telemetry::Instance().Send(Constants::TelemetryEvents::SCENE_FINISH_LANDSCAPE_LOAD);

  const auto measuring = AsTask(FindEllipsoidalHeight(companySlug, location));
  co_yield measuring.Run();
  if (!measuring.Result()) {
    _log->LogWarning("Elevation can't be detected, 0 will be used");
    if (_notificationManager)
      _notificationManager->ShowNotification(NotificationType::Warning, Localise("SystemMessages/elevation_unknown"));
  }
  PlaceEllipsoid(measuring.Result());
  _landscape->CheckLoadNeeded();
  _hadWholeTerrain = _landscape->IsWhole();
  co_yield !terrain.IsFaulted() && terrain.Result();
}

void SceneManager::LoadTags(std::string companySlug, std::string teamSlug, GeoCoordinate location) {
  CancelTimer(TAGS_TIMER);
  _loadingTags.Stop();
  _loadingTags = StartRoutine(AskForTags(std::move(companySlug), std::move(teamSlug), location));
}

Routine SceneManager::AskForTags(std::string companySlug, std::string teamSlug, GeoCoordinate location) {
  const auto loading = AsTask(_tags->Load(companySlug, teamSlug, location, _userLocationManager->GetOriginLocation()));
  co_yield loading.Run();
  if (!loading.IsFaulted()) co_return;
  TellFailure(loading.Exception());
  StartTimer(TAGS_TIMER, SECONDS_AFTER_FAILED_LOAD, AUTO_LOAD_SECONDS, [this, companySlug, teamSlug, location] {
    if (CurrentPhone().System->IsNetworkReachable()) LoadTags(companySlug, teamSlug, location);
  });
}

RoutineOf<std::optional<float>> SceneManager::FindEllipsoidalHeight(std::string companySlug, GeoCoordinate coordinate) {
  const auto asking = AsTask(
      _landscapeApiFacade->GetEllipsoidalHeightAtPoint(companySlug, coordinate, _landscape->CustomElevationProvider));
  co_yield asking.Run();
  if (asking.IsFaulted()) TellFailure(asking.Exception());
  const std::optional<float> height =
      asking.IsFaulted() ? _landscape->GetEllipsoidalHeight(coordinate) : asking.Result();
  co_yield height;
}

// The ground under the origin comes to be as far above the ellipsoid as on the Earth.
void SceneManager::PlaceEllipsoid(std::optional<float> knownHeight) {
  _isGroundHeightKnown = knownHeight.has_value();
  const float groundHeight = knownHeight.value_or(0);
  const Vector3 origin = GetSceneRootPosition();
  const Vector3 ground(origin.x, StartLevel(), origin.z);
  SetEllipsoidalHeight(ground.y - origin.y - groundHeight);
  _log->LogInfoFormat(
      "Initialized ellipsoid position. Initial location: {0}, root position {1}, user position {2}, ellipsoidal height "
      "of the landscape at the initial location {3}, origin ellipsoid position world {4}.",
      _userLocationManager->GetOriginLocation(), ToJson(origin), ToJson(MainCamera().Position()), groundHeight,
      ToJson(Vector3(ground.x, ground.y - groundHeight, ground.z)));
}

void SceneManager::CleanScene() {
  try {
    _placemarksManager->DestroyAllPlacemarks();
    _tags->Clear();
    _bimModelsLoader->ClearAllModels();
    _isClearScene = true;
  } catch (const std::exception& error) {
    _log->LogError(std::string("Clean scene failed, error ") + error.what());
  }
}

void SceneManager::StopAndCleanScene() {
  StopAllRoutines();
  CancelTimer(AUTO_LOAD_TIMER);
  CancelTimer(TAGS_TIMER);
  CleanScene();
}

void SceneManager::WatchUser(bool hasPlacemarks) {
  _hasPlacemarks = hasPlacemarks;
  _lastTriedAt = _userLocationManager->GetUserLocation();
  const bool isWhole = hasPlacemarks && _isGroundHeightKnown;
  StartTimer(AUTO_LOAD_TIMER, isWhole ? AUTO_LOAD_SECONDS : SECONDS_AFTER_FAILED_LOAD, AUTO_LOAD_SECONDS,
             [this] { CheckAutoLoad(); });
}

void SceneManager::CheckAutoLoad() {
  FollowGround();                 // also where nobody measures it
  _landscape->CheckLoadNeeded();  // a tile may have failed alone
  const GeoCoordinate user = _userLocationManager->GetUserLocation();
  const bool needsPlacemarks =
      !_hasPlacemarks || (!_hadWholeTerrain && _landscape->IsWhole()) || _placemarksManager->NeedLoad(user);
  if (!needsPlacemarks && _isGroundHeightKnown) return;
  // Without a network whoever walks on is told again that what lies there is not shown.
  const bool isTold =
      !(_hasPlacemarks && _isGroundHeightKnown) && GpsUtils::GetDistance(_lastTriedAt, user) < METRES_BETWEEN_WARNINGS;
  if (isTold && !CurrentPhone().System->IsNetworkReachable()) return;
  CancelTimer(AUTO_LOAD_TIMER);
  StartRoutine(LoadWhatIsMissing(needsPlacemarks));
}

Routine SceneManager::LoadWhatIsMissing(bool needsPlacemarks) {
  if (!_isGroundHeightKnown) {
    const auto finding = AsTask(FindEllipsoidalHeight(ExecutionContext::Instance().ActiveCompany()->Slug,
                                                      _userLocationManager->GetOriginLocation()));
    co_yield finding.Run();
    if (const std::optional<float> height = finding.Result()) {
      PlaceEllipsoid(*height);
      needsPlacemarks = true;  // what stands was built for another height
    }
  }
  if (needsPlacemarks)
    co_yield Preload();
  else
    WatchUser(true);
}

Routine SceneManager::Preload() {
  _log->LogInfo("Scene preload start");
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const auto layers = SingletonOf<ISceneLayersManager>().GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  const GeoCoordinate user = _userLocationManager->GetUserLocation();
  _hadWholeTerrain = _landscape->IsWhole();
  const auto rendering = AsTask(_placemarksManager->RenderPlacemarks(
      company->Slug, company->TeamSlug, user, _userLocationManager->GetOriginLocation(), layers));
  co_yield rendering.Run();
  if (rendering.IsFaulted()) TellFailure(rendering.Exception());
  LoadTags(company->Slug, company->TeamSlug, user);
  _bimModelsLoader->LoadModelsAsync(company->Slug, company->TeamSlug, user, layers);
  WatchUser(!rendering.IsFaulted());
  _log->LogInfo("Scene preload end");
}

void SceneManager::EnableScene() {
  _sceneRoot->SetActive(true);
  _bimModelsLoader->StartSceneLayersHandlers(true);
  _placemarksManager->StartSceneLayersHandlers(true);
}

void SceneManager::DisableScene() {
  _sceneRoot->SetActive(false);
  _bimModelsLoader->StopSceneLayerHandlers();
  _placemarksManager->StopSceneLayersHandlers();
}

// ---- the display ----

void SceneManager::ChangeProjectionMode(SceneMode mode) {
  _projectionsMode = mode;
  _placemarksManager->ApplyProjectionMode();
}

void SceneManager::ChangeProjectionType(ProjectionType type) {
  _projectionType = type;
  _placemarksManager->ApplyProjectionType();
}

void SceneManager::ChangeOutlinesVisiblity(bool isVisible) {
  _showOutlines = isVisible;
  _placemarksManager->ApplyOutlines();
}

void SceneManager::ChangeSurfaceShadingType(SurfaceShadingType type) {
  _surfaceShadingType = type;
  _bimModelsLoader->ChangeSurfaceShadingType(type);
  _placemarksManager->ApplySurfaceShadingType();
}

void SceneManager::SetRenderMode(RenderMode mode, bool justForUnderground) {
  _renderMode = mode;
  _placemarksManager->SetShaderForPlacemarks(mode, justForUnderground);
  _tags->SetRenderMode(mode, justForUnderground);
}

void SceneManager::SetSurfaceGridMode(SurfaceGridMode mode) {
  _surfaceGridMode = mode;
  _landscape->ChangeSurfaceGridMode(mode);
}

void SceneManager::SetLandscapeMode(bool showRelief) {
  _isReliefChosen = showRelief;
  ShowReliefAsAsked();
}

std::shared_ptr<void> SceneManager::HoldRelief() {
  std::shared_ptr<void> hold = _reliefHold.lock();
  if (!hold) {
    hold = std::shared_ptr<void>(nullptr, [scene = Ref<SceneManager>(this)](void*) {
      if (scene) scene->ShowReliefAsAsked();
    });
    _reliefHold = hold;
    ShowReliefAsAsked();
  }
  return hold;
}

void SceneManager::ShowReliefAsAsked() {
  const bool isFlat = !_isReliefChosen && _reliefHold.expired();
  if (isFlat == _isSurfaceFlat) return;
  _isSurfaceFlat = isFlat;
  _isSurfaceFlat ? _landscape->FlattenMesh() : _landscape->ElevateMesh();
  FollowGround();
  _onSurfaceModeChanged.Invoke();
}

// ---- the frame ----

void SceneManager::PlaceSceneRoot(float azimuth, const Vector3& initialUserPosition,
                                  const Vector3& initialUserRotationAngles) {
  _landscapeRelatedRoot->SetLocalPosition(Vector3(0));
  _groundLift = {};
  _sceneRoot->SetPosition(initialUserPosition);
  _sceneRoot->SetEuler({0, HeadingOf(FromEuler(initialUserRotationAngles)) - azimuth, 0});
  KeepUserRotation();
}

void SceneManager::SetSceneRootHorizontalPosition(const Vector3& position) {
  _sceneRoot->SetPosition({position.x, _sceneRoot->Position().y, position.z});
}

void SceneManager::RotateSceneRoot(float deltaDegrees) {
  RotateSceneRootAround(MainCamera().Position(), UP, -deltaDegrees);
}

void SceneManager::RotateSceneRootAround(const Vector3& point, const Vector3& axis, float degrees) {
  _sceneRoot->RotateAround(point, axis, degrees);
  KeepUserRotation();
}

// The user's heading is told from the way the root lies.
void SceneManager::KeepUserRotation() { _userLocationManager->SetOriginRotation(-GetSceneRootRotation()); }

void SceneManager::TranslateSceneRoot(const GeoCoordinate& coordinate, bool compensateLandscapeDifference) {
  const GeoCoordinate user = _userLocationManager->GetUserLocation();
  const Enu way =
      GpsUtils::GeodeticToEnu(coordinate.Latitude, coordinate.Longitude, 0, user.Latitude, user.Longitude, 0);
  const Vector3 offset = SkipY(_sceneRoot->Rotation() * Vector3(-way.East, 0, -way.North));
  if (!compensateLandscapeDifference) return _sceneRoot->Translate(offset);

  MoveAlongGround([&] { _sceneRoot->Translate(offset); });
  _landscape->CheckLoadNeeded();
  if (!TerrainAtUser().Rise) _log->LogWarning("Surface is not loaded yet");
}

void SceneManager::TranslateSceneRoot(const Vector3& offset, bool relatedToCamera) {
  _sceneRoot->Translate(SkipY(relatedToCamera ? offset : MainCamera().Rotation() * offset));
}

void SceneManager::SetEllipsoidalHeight(float metres) {
  _ellipsoidalHeight = metres;
  SetYPosition(*_ellipsoidalRoot, _ellipsoidalHeight - (IsGnssHeightUsed() ? 0 : _surfaceOffset), true);
}

void SceneManager::LiftSceneRoot(float metres) {
  _landscapeRelatedRoot->Translate(UP * metres);
  if (!IsGnssHeightUsed()) LiftEllipsoidalRoot(metres);
}

void SceneManager::LiftEllipsoidalRoot(float metres) { SetEllipsoidalHeight(_ellipsoidalHeight + metres); }

Routine SceneManager::LiftWithAnimation(float metres, void (SceneManager::*lift)(float)) {
  constexpr double SPEED = 4;  // lifts a second
  float applied = 0;
  for (double progress = 0; progress < 1;) {
    progress += SPEED * CurrentClock().FrameDelta();
    const float target = metres * static_cast<float>(std::min(progress, 1.0));
    (this->*lift)(target - applied);
    applied = target;
    co_yield NextFrame{};
  }
}

Routine SceneManager::LiftSceneRootWithAnimation(float metres) {
  return LiftWithAnimation(metres, &SceneManager::LiftSceneRoot);
}
Routine SceneManager::LiftEllipsoidalRootWithAnimation(float metres) {
  return LiftWithAnimation(metres, &SceneManager::LiftEllipsoidalRoot);
}

void SceneManager::UpdateSurfaceOffset(float metres) {
  _surfaceOffset = metres;
  SetEllipsoidalHeight(_ellipsoidalHeight);
}

void SceneManager::OnGnssModeChanged(GnssMode mode) {
  _gnssMode = mode;
  SetEllipsoidalHeight(_ellipsoidalHeight);
}

void SceneManager::OnIsGnssElevationEnabledChanged(bool isEnabled) {
  if (std::exchange(_isGnssHeightEnabled, isEnabled) == isEnabled) return;
  SetEllipsoidalHeight(_ellipsoidalHeight);
}

// ---- the ground ----

float SceneManager::HeightAboveShownGround(const Vector3& point) const {
  return point.y - _landscape->GetSurfacePoint(point).y;
}

float SceneManager::HeightAboveTrueGround(const Vector3& point) const {
  const auto rise = _landscape->FindRelief(point);
  return point.y - (rise ? StartLevel() + *rise : _landscape->FlatLevel());
}

Vector3 SceneManager::PointOf(const GeoCoordinate& coordinate) const {
  const GeoCoordinate origin = _userLocationManager->GetOriginLocation().IgnoreAltitude();
  const Enu offset = GpsUtils::GeodeticToScene(coordinate, origin);
  const Vector3 point = _ellipsoidalRoot->ToWorld(Vector3(offset.East, offset.Up, offset.North));
  return coordinate.HasAltitude ? point : point - UP * HeightAboveShownGround(point);
}

GroundLift::Terrain SceneManager::TerrainAtUser() const {
  if (!_landscape->HasTerrain()) return {};
  return {_landscape->FindRelief(MainCamera().Position()), !_isSurfaceFlat};
}

void SceneManager::FollowGround() {
  const float before = _groundLift.Climbed();
  _groundLift.Follow(TerrainAtUser());
  if (const float climb = _groundLift.Climbed() - before; climb != 0) _landscapeRelatedRoot->Translate(UP * climb);
}

float SceneManager::MeasureGround(float metresBelowCamera) {
  const float ground = MainCamera().Position().y - metresBelowCamera, before = _groundLift.Climbed();
  const float drift = _groundLift.Measure(ground - StartLevel(), TerrainAtUser());
  if (const float climb = _groundLift.Climbed() - before; climb != 0) _landscapeRelatedRoot->Translate(UP * climb);
  return drift;
}

float SceneManager::GetVerticalDrift(float expectedHeightMetres) const {
  const Vector3 camera = MainCamera().Position();
  return _landscape->FindRelief(camera) ? HeightAboveTrueGround(camera) - expectedHeightMetres : 0;
}

// ---- the ellipsoid ----

std::optional<float> SceneManager::CurvatureDropAt(const Vector3& worldPoint) const {
  const Vector3 root = _ellipsoidalRoot->Position();
  return GeoUtils::CalculateEllipsoidalCurvatureAtTheProjectionOfPoint({worldPoint.x, worldPoint.z}, {root.x, root.z});
}

std::optional<Vector3> SceneManager::FindSurfacePoint(const Vector3& worldPoint) const {
  const std::optional<float> drop = CurvatureDropAt(worldPoint);
  if (!drop) return std::nullopt;
  return Vector3(worldPoint.x, _ellipsoidalRoot->Position().y - *drop, worldPoint.z);
}

Vector3 SceneManager::GetPointOnTheEllipsoidAtTheSpecifiedHorizontalPosition(const Vector3& worldPoint) const {
  return FindSurfacePoint(worldPoint).value_or(Constants::OUT_OF_BOUNDS_POINT);
}

double SceneManager::GetEllipsoidalHeightOfThePoint(const Vector3& worldPoint, double defaultResult) const {
  const auto surface = FindSurfacePoint(worldPoint);
  return surface ? worldPoint.y - surface->y : defaultResult;
}

}  // namespace plom
