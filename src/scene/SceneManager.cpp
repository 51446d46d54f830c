#include "SceneManager.h"

#include "BimModelsLoader.h"
#include "Camera.h"
#include "Clock.h"
#include "Constants.h"
#include "ExecutionContext.h"
#include "Localisation.h"
#include "LogManager.h"
#include "Phone.h"
#include "PlacemarkMobileClicker.h"
#include "Refusal.h"
#include "RetryPause.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "System.h"
#include "Telemetry.h"
#include "UserLocationManager.h"
#include "VectorExtensions.h"

namespace plom {
namespace {

constexpr const char* AUTO_LOAD_TIMER = "CheckAutoLoad";
constexpr double AUTO_LOAD_SECONDS = 1;
constexpr float OCCLUSION_RADIUS = 75;  // metres

// The user may have chosen others since the load began.
std::vector<Guid> LayersNow(const SceneLoadRequest& request) {
  const SceneLayersOptions chosen = SingletonOf<ISceneLayersManager>().GetSceneLayersOptions();
  const bool isSameTeam = chosen.IsForTeam(request.Layers.CompanyId(), request.Layers.TeamSlug());
  return (isSameTeam ? chosen : request.Layers).ActiveSceneLayers(LayersGroup::All);
}

}  // namespace

SceneManager::SceneManager(std::shared_ptr<const ILandscapeApiFacade> landscapeApiFacade)
    : SceneReferenceFrame(std::move(landscapeApiFacade)), _log(LogManager::GetLogger<SceneManager>()) {}

void SceneManager::OnCreated() {
  SceneReferenceFrame::OnCreated();
  _userLocationManager = &SingletonOf<UserLocationManager>();
  _placemarksManager = &SingletonOf<PlacemarksManager>();
  _bimModelsLoader = &SingletonOf<BimModelsLoader>();
  _tags = &Object().Add<SceneTags>();
  _tags->Initialize(*this);
}

void SceneManager::OnFirstFrame() {
  _notificationManager = FindComponent<INotificationManager>();
  SetGlobalFloat("GlobalOcclusionRadius", OCCLUSION_RADIUS);
  if (!FindGlobal("GlobalTransparency")) SetGlobalFloat("GlobalTransparency", 1);
}

// ---- loading ----

// Offline all loads fail for as long as the user walks.
void SceneManager::TellFailure(const std::exception_ptr& failure) {
  if (_failures.ShouldLog(MessageOf(failure))) _log->LogException(failure);
}

RoutineOf<bool> SceneManager::LoadSceneAfterProcessesStop(SceneLoadRequest request) {
  bool hasAll = false;
  {
    const Task<bool> loading(LoadScene(std::move(request), ShowLoaderWhileHeld(Loader)));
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
  _log->LogInfoFormat("Start load scene {0} {1}", request.CompanySlug, request.StartLocation);
  CleanScene();
  // At once, not when its terrain is there: until then the user's place would be wrong for all who ask or correct it.
  ResetOrigin(request.StartLocation, request.AzimuthDegrees, request.InitialUserPosition,
              request.InitialUserRotationAngles);
  const SceneLoad load = _load =
      _placemarksManager->BeginLoad(request.CompanySlug, request.TeamSlug, request.StartLocation);

  const auto ground = AsTask(LoadGround(load, request.StartLocation));
  co_yield ground.Run();
  const bool hasTerrain = ground.Result();

  Telemetry::Instance().Send(Constants::TelemetryEvents::SCENE_START_PLACEMARKS_LOAD);
  const auto showing = AsTask(ShowPlacemarks(load, LayersNow(request)));
  co_yield showing.Run();
  Telemetry::Instance().Send(Constants::TelemetryEvents::SCENE_FINISH_PLACEMARKS_LOAD);

  // The scene can be used before its tags and models have come, which may take minutes: until a load has ended, nothing
  // corrects the user's place.
  LoadTags(load);
  while (_areTagsOnTheWay && !load.Timeout->IsOver()) co_yield NextFrame{};
  overlay = nullptr;
  _bimModelsLoader->LoadModelsAsync(load.CompanySlug, load.TeamSlug, load.Centre, LayersNow(request));
  _isClearScene = false;
  WatchUser();
  co_yield hasTerrain&& showing.Result();
}

RoutineOf<bool> SceneManager::LoadGround(SceneLoad load, GeoCoordinate location) {
  Telemetry::Instance().Send(Constants::TelemetryEvents::SCENE_START_LANDSCAPE_LOAD);
  const auto terrain = AsTask(GetLandscapeProvider().InitialLoad(load.CompanySlug, location, load.Timeout));
  co_yield terrain.Run();
  if (terrain.IsFaulted()) TellFailure(terrain.Exception());
  Telemetry::Instance().Send(Constants::TelemetryEvents::SCENE_FINISH_LANDSCAPE_LOAD);

  const auto measuring = AsTask(FindEllipsoidalHeight(load, location));
  co_yield measuring.Run();
  _isGroundHeightKnown = measuring.Result().has_value();
  const std::optional<float> height =
      _isGroundHeightKnown ? measuring.Result() : GetLandscapeProvider().GetCachedHeight(location);
  if (!height) {
    _log->LogWarning("Elevation can't be detected, 0 will be used");
    if (_notificationManager)
      _notificationManager->ShowNotification(NotificationType::Warning, Localise("SystemMessages/elevation_unknown"));
  }
  PlaceEllipsoid(height);
  GetLandscapeProvider().CheckLoadNeeded();
  _hadWholeTerrain = GetLandscapeProvider().IsComplete();
  co_yield !terrain.IsFaulted() && terrain.Result();
}

RoutineOf<bool> SceneManager::ShowPlacemarks(SceneLoad load, std::vector<Guid> layers, bool isQuiet) {
  _judgedAt = CurrentClock().MonotonicSeconds();
  auto rendering = AsTask(_placemarksManager->RenderPlacemarks(load, GetOrigin(), std::move(layers), isQuiet));
  rendering.ContinueWith([this](const Task<>& task) {
    if (task.IsFaulted()) TellFailure(task.Exception());
  });
  RunCoroutine(rendering, *_placemarksManager);
  while (!rendering.IsCompleted() && !_placemarksManager->IsShownFromCache(load)) co_yield NextFrame{};
  co_yield rendering.IsCompleted() && !rendering.IsFaulted() && _placemarksManager->IsComplete();
}

void SceneManager::LoadTags(const SceneLoad& load) {
  _loadingTags.Stop();
  _areTagsOnTheWay = true;
  _loadingTags = StartRoutine(AskForTags(load));
}

void SceneManager::ReloadTags() {
  _settlingTags.Stop();
  _settlingTags = RunCoroutine(AsTask(ReadTagsUntilSettled()), *_tags);  // another load doesn't end it
}

Routine SceneManager::ReadTagsUntilSettled() {
  for (const double pause : RECHECK_DELAYS_SECONDS) {
    if (pause > 0) co_yield Seconds{pause};
    if (!_isClearScene) LoadTags(_load);
  }
}

Routine SceneManager::AskForTags(SceneLoad load) {
  RetryPause pause(RetryPause::FIRST_SECONDS, MAX_RETRY_INTERVAL_SECONDS);
  while (true) {
    const auto loading = AsTask(_tags->Load(load, GetOrigin()));
    co_yield loading.Run();
    _areTagsOnTheWay = false;
    if (!loading.IsFaulted()) co_return;
    TellFailure(loading.Exception());
    co_yield pause.Wait();
  }
}

RoutineOf<std::optional<float>> SceneManager::FindEllipsoidalHeight(SceneLoad load, GeoCoordinate coordinate) {
  const auto asking = AsTask(LandscapeApi()->GetEllipsoidalHeightAtPoint(
      load.CompanySlug, coordinate, GetLandscapeProvider().CustomElevationProvider));
  RunCoroutine(asking, *this);
  std::optional<float> height = GetLandscapeProvider().GetEllipsoidalHeight(coordinate);
  while (!asking.IsCompleted() && !(height && load.Timeout->IsOver())) co_yield NextFrame{};
  if (asking.IsFaulted())
    TellFailure(asking.Exception());
  else if (asking.IsCompleted())
    height = asking.Result();
  co_yield std::optional<float>(height);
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
  CleanScene();
}

bool SceneManager::IsGroundUnknownNear(const GeoCoordinate& place) const {
  return !IsEllipsoidPlaced() &&
         (GetEllipsoidalBimContainer().ChildCount() > 0 || _placemarksManager->HasAbsoluteHeightNear(place));
}

void SceneManager::WatchUser() {
  StartTimer(AUTO_LOAD_TIMER, _isGroundHeightKnown ? AUTO_LOAD_SECONDS : RetryPause::FIRST_SECONDS, AUTO_LOAD_SECONDS,
             [this] { CheckAutoLoad(); });
}

void SceneManager::CheckAutoLoad() {
  UpdateFlatGround();
  GetLandscapeProvider().CheckLoadNeeded();  // a tile may have failed alone
  const bool needsPlacemarks = (!_hadWholeTerrain && GetLandscapeProvider().IsComplete()) ||
                               _placemarksManager->NeedLoad(_userLocationManager->GetUserLocation());
  const bool needsHeight = !_isGroundHeightKnown && CurrentPhone().System->IsNetworkReachable();
  if (!needsPlacemarks && !needsHeight && !AreHeightsOutOfDate()) return;
  CancelTimer(AUTO_LOAD_TIMER);
  StartRoutine(needsPlacemarks || needsHeight ? LoadWhatIsMissing(needsPlacemarks) : JudgeAnew());
}

bool SceneManager::AreHeightsOutOfDate() const {
  constexpr double SECONDS_BETWEEN_ROUNDS = 10;
  return CurrentClock().MonotonicSeconds() - _judgedAt >= SECONDS_BETWEEN_ROUNDS &&
         _placemarksManager->AreHeightsOutOfDate();
}

Routine SceneManager::JudgeAnew() {
  const auto layers = SingletonOf<ISceneLayersManager>().GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  const SceneLoad load = _placemarksManager->BeginLoad(_load.CompanySlug, _load.TeamSlug, _load.Centre);
  const auto showing = AsTask(ShowPlacemarks(load, layers, true));
  co_yield showing.Run();
  WatchUser();
}

Routine SceneManager::LoadWhatIsMissing(bool needsPlacemarks) {
  if (!_isGroundHeightKnown) {
    const auto finding = AsTask(FindEllipsoidalHeight(_load, GetOrigin()));
    co_yield finding.Run();
    if (const std::optional<float> height = finding.Result()) {
      _isGroundHeightKnown = true;
      PlaceEllipsoid(height);
      needsPlacemarks = true;  // what stands was built for another height
    }
  }
  if (needsPlacemarks)
    co_yield Preload();
  else if (AreHeightsOutOfDate())
    co_yield JudgeAnew();
  else
    WatchUser();
}

Routine SceneManager::Preload() {
  _log->LogInfo("Scene preload start");
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const auto layers = SingletonOf<ISceneLayersManager>().GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  _load = _placemarksManager->BeginLoad(company->Slug, company->TeamSlug, _userLocationManager->GetUserLocation());
  _hadWholeTerrain = GetLandscapeProvider().IsComplete();
  const auto showing = AsTask(ShowPlacemarks(_load, layers));
  co_yield showing.Run();
  LoadTags(_load);
  _bimModelsLoader->LoadModelsAsync(_load.CompanySlug, _load.TeamSlug, _load.Centre, layers);
  WatchUser();
  _log->LogInfo("Scene preload end");
}

void SceneManager::EnableScene() {
  GetSceneRootContainer().SetActive(true);
  _bimModelsLoader->StartSceneLayersHandlers(true);
  _placemarksManager->StartSceneLayersHandlers(true);
}

void SceneManager::DisableScene() {
  GetSceneRootContainer().SetActive(false);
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
  GetLandscapeProvider().ChangeSurfaceGridMode(mode);
}

}  // namespace plom
