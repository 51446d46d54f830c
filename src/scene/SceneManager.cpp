/*
 * Runs each load as a chain of coroutines: the scene is emptied, the origin is set, and then
 * ground, placemarks, tags and models follow. Most of the chain runs on this component, so
 * stopping its routines lets a new load replace an old one. Failed requests are logged, and the
 * chain goes on with what it has. A timer then checks the surroundings. It is cancelled while a
 * load runs, so every routine that it starts must start it again at the end.
 */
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
constexpr double AUTO_LOAD_INTERVAL_SECONDS = 1;
constexpr float VISIBILITY_RADIUS = 75;  // metres; placemarks and models farther from the camera are hidden

// Returns the layers that are active now, because the user may have switched some since the load was requested. If the
// team has changed, returns the layers of the request.
std::vector<Guid> LayersToLoad(const SceneLoadRequest& request) {
  const SceneLayersOptions chosenLayers = SingletonOf<ISceneLayersManager>().GetSceneLayersOptions();
  const bool isSameTeam = chosenLayers.IsForTeam(request.Layers.CompanyId(), request.Layers.TeamSlug());
  return (isSameTeam ? chosenLayers : request.Layers).ActiveSceneLayers(LayersGroup::All);
}

}  // namespace

SceneManager::SceneManager(std::shared_ptr<const ILandscapeApiFacade> landscapeApiFacade)
    : SceneReferenceFrame(std::move(landscapeApiFacade)), _log(LogManager::GetLogger<SceneManager>()) {}

void SceneManager::OnCreated() {
  SceneReferenceFrame::OnCreated();
  _userLocationManager = &SingletonOf<UserLocationManager>();
  _placemarksManager = &SingletonOf<PlacemarksManager>();
  _bimModelsLoader = &SingletonOf<BimModelsLoader>();
  _sceneTags = &Object().Add<SceneTags>();
  _sceneTags->Initialize(*this);
}

void SceneManager::OnFirstFrame() {
  _notificationManager = FindComponent<INotificationManager>();
  SetGlobalShaderFloat("GlobalOcclusionRadius", VISIBILITY_RADIUS);
  if (!FindGlobalShaderValue("GlobalTransparency")) SetGlobalShaderFloat("GlobalTransparency", 1);
}

// ---- loading ----

// Without a network, all loads fail while the user walks. So the same failure is logged only once in ten minutes.
void SceneManager::LogFailure(const std::exception_ptr& failure) {
  if (_logThrottle.ShouldLog(MessageOf(failure))) _log->LogException(failure);
}

RoutineOf<bool> SceneManager::LoadSceneAfterProcessesStop(SceneLoadRequest request) {
  bool isSceneComplete = false;
  {
    const Task<bool> loadTask(LoadScene(std::move(request), ShowLoaderUntilReleased(Loader)));
    // Must come before RunCoroutine(): the new load runs on this component too and would be
    // stopped together with the old one.
    StopAllRoutines();
    const RoutineHandle loadRoutine = RunCoroutine(loadTask, *this);
    while (!loadTask.IsCompleted() && loadRoutine.IsRunning()) co_yield NextFrame{};  // another load may stop this one
    if (loadTask.IsFaulted()) LogFailure(loadTask.Exception());
    // If another load has stopped this one, the task is not completed and the result stays false.
    isSceneComplete = loadTask.IsCompleted() && !loadTask.IsFaulted() && loadTask.Result();
  }  // destroys the task, and so hides the overlay even after a failure
  co_yield isSceneComplete;
}

RoutineOf<bool> SceneManager::LoadScene(SceneLoadRequest request, std::shared_ptr<void> loaderOverlay) {
  CancelTimer(AUTO_LOAD_TIMER);
  _log->LogInfoFormat("Start load scene {0} {1}", request.CompanySlug, request.StartLocation);
  CleanScene();
  // Sets the new origin before the terrain is loaded. Otherwise, the user's location would be wrong during that time.
  PlaceOrigin(request.StartLocation, request.AzimuthDegrees, request.InitialUserPosition,
              request.InitialUserRotationAngles);
  const SceneLoad load = _newestLoad =
      _placemarksManager->BeginLoad(request.CompanySlug, request.TeamSlug, request.StartLocation);

  const auto loadingGround = AsTask(LoadGround(load, request.StartLocation));
  co_yield loadingGround.Run();
  const bool isTerrainLoaded = loadingGround.Result();

  Telemetry::Instance().Send(Constants::TelemetryEvents::SCENE_START_PLACEMARKS_LOAD);
  // LayersToLoad() is called here and again for the models, so that layers switched while the
  // terrain was loading are respected.
  const auto showingPlacemarks = AsTask(ShowPlacemarks(load, LayersToLoad(request)));
  co_yield showingPlacemarks.Run();
  Telemetry::Instance().Send(Constants::TelemetryEvents::SCENE_FINISH_PLACEMARKS_LOAD);

  // Waits for the tags only until the timeout, and not for the models, because loading them may take minutes, and the
  // user's location is not corrected until this routine ends.
  LoadTags(load);
  while (_isWaitingForTags && !load.Timeout->IsOver()) co_yield NextFrame{};
  loaderOverlay = nullptr;
  _bimModelsLoader->LoadModelsAsync(load.CompanySlug, load.TeamSlug, load.Centre, LayersToLoad(request));
  // Until now, ReloadTagsRepeatedly() has skipped its turns, because this routine requests the
  // tags itself.
  _isSceneCleared = false;
  StartAutoLoadTimer();
  co_yield isTerrainLoaded&& showingPlacemarks.Result();
}

// The terrain comes first, because FindEllipsoidalHeight() can fall back on it. If it fails, the
// result is false, but the height is still looked up and the ellipsoid placed.
RoutineOf<bool> SceneManager::LoadGround(SceneLoad load, GeoCoordinate location) {
  Telemetry::Instance().Send(Constants::TelemetryEvents::SCENE_START_LANDSCAPE_LOAD);
  const auto loadingTerrain = AsTask(GetLandscapeProvider().InitialLoad(load.CompanySlug, location, load.Timeout));
  co_yield loadingTerrain.Run();
  if (loadingTerrain.IsFaulted()) LogFailure(loadingTerrain.Exception());
  Telemetry::Instance().Send(Constants::TelemetryEvents::SCENE_FINISH_LANDSCAPE_LOAD);

  const auto findingHeight = AsTask(FindEllipsoidalHeight(load, location));
  co_yield findingHeight.Run();
  _isGroundHeightKnown = findingHeight.Result().has_value();
  // A cached height places the ellipsoid for now but leaves _isGroundHeightKnown false, so
  // LoadMissingData() asks again later.
  const std::optional<float> groundHeight =
      _isGroundHeightKnown ? findingHeight.Result() : GetLandscapeProvider().GetCachedEllipsoidalHeight(location);
  if (!groundHeight) {
    _log->LogWarning("Elevation can't be detected, 0 will be used");
    if (_notificationManager)
      _notificationManager->ShowNotification(NotificationType::Warning, Localise("SystemMessages/elevation_unknown"));
  }
  PlaceEllipsoid(groundHeight);
  GetLandscapeProvider().CheckLoadNeeded();
  // Noted before the placemarks are built. If it is false here and the terrain is complete at a
  // later check, CheckAutoLoad() loads the placemarks again.
  _wasTerrainComplete = GetLandscapeProvider().IsTerrainComplete();
  co_yield !loadingTerrain.IsFaulted() && loadingTerrain.Result();
}

RoutineOf<bool> SceneManager::ShowPlacemarks(SceneLoad load, std::vector<Guid> layers, bool isQuiet) {
  _lastBuildStartedAt = CurrentClock().MonotonicSeconds();
  auto rendering = AsTask(_placemarksManager->RenderPlacemarks(load, GetOrigin(), std::move(layers), isQuiet));
  rendering.ContinueWith([this](const Task<>& task) {
    if (task.IsFaulted()) LogFailure(task.Exception());
  });
  // Runs on the placemarks manager, so StopAllRoutines() of this component ends only the wait
  // below, not the request. If the wait ends early with cached placemarks, the continuation above
  // still logs a later failure.
  RunCoroutine(rendering, *_placemarksManager);
  while (!rendering.IsCompleted() && !_placemarksManager->IsLoadShownFromCache(load)) co_yield NextFrame{};
  co_yield rendering.IsCompleted() && !rendering.IsFaulted() && _placemarksManager->AreLayersComplete();
}

void SceneManager::LoadTags(const SceneLoad& load) {
  // Keeps a single retry loop alive. Otherwise, an earlier load that still fails would go on
  // requesting tags for its own centre.
  _tagLoadRoutine.Stop();
  _isWaitingForTags = true;
  _tagLoadRoutine = StartRoutine(LoadTagsWithRetries(load));
}

void SceneManager::ReloadTags() {
  _tagReloadRoutine.Stop();
  // Runs on _sceneTags, because the next load of the scene stops all routines of this component.
  _tagReloadRoutine = RunCoroutine(AsTask(ReloadTagsRepeatedly()), *_sceneTags);
}

Routine SceneManager::ReloadTagsRepeatedly() {
  // Each turn reads _newestLoad anew, so a reload that outlives a change of scene asks for the
  // tags of the new one.
  for (const double pauseSeconds : RELOAD_PAUSES_SECONDS) {
    if (pauseSeconds > 0) co_yield Seconds{pauseSeconds};
    if (!_isSceneCleared) LoadTags(_newestLoad);
  }
}

// Ends only after a success or when it is stopped. The waiting flag is cleared after the first
// answer, even a failure, so LoadScene() can finish while the retries continue.
Routine SceneManager::LoadTagsWithRetries(SceneLoad load) {
  RetryPause retryPause(RetryPause::FIRST_PAUSE_SECONDS, MAX_RETRY_INTERVAL_SECONDS);
  while (true) {
    const auto tagsRequest = AsTask(_sceneTags->Load(load, GetOrigin()));
    co_yield tagsRequest.Run();
    _isWaitingForTags = false;
    if (!tagsRequest.IsFaulted()) co_return;
    LogFailure(tagsRequest.Exception());
    co_yield retryPause.Wait();
  }
}

RoutineOf<std::optional<float>> SceneManager::FindEllipsoidalHeight(SceneLoad load, GeoCoordinate coordinate) {
  const auto heightRequest = AsTask(LandscapeApi()->GetEllipsoidalHeightAtPoint(
      load.CompanySlug, coordinate, GetLandscapeProvider().CustomElevationProvider));
  RunCoroutine(heightRequest, *this);
  // The terrain's height is read once and kept in reserve. With 50 m in reserve and no answer from
  // the service by the end of the timeout, 50 is yielded. An earlier answer of 52 replaces it, and
  // a failed request leaves it. Without a reserve, the loop waits for the request however long it
  // takes.
  std::optional<float> ellipsoidalHeight = GetLandscapeProvider().GetEllipsoidalHeight(coordinate);
  while (!heightRequest.IsCompleted() && !(ellipsoidalHeight && load.Timeout->IsOver())) co_yield NextFrame{};
  if (heightRequest.IsFaulted())
    LogFailure(heightRequest.Exception());
  else if (heightRequest.IsCompleted())
    ellipsoidalHeight = heightRequest.Result();
  co_yield std::optional<float>(ellipsoidalHeight);
}

void SceneManager::CleanScene() {
  // An exception is not passed on, so a load continues after it. _isSceneCleared becomes true only
  // if all three steps before it succeed.
  try {
    _placemarksManager->DestroyAllPlacemarks();
    _sceneTags->Clear();
    _bimModelsLoader->ClearAllModels();
    _isSceneCleared = true;
  } catch (const std::exception& error) {
    _log->LogError(std::string("Clean scene failed, error ") + error.what());
  }
}

void SceneManager::StopAndCleanScene() {
  StopAllRoutines();
  CancelTimer(AUTO_LOAD_TIMER);
  CleanScene();
}

bool SceneManager::IsGroundHeightUnknownNear(const GeoCoordinate& location) const {
  return !IsEllipsoidHeightKnown() &&
         (GetEllipsoidalBimContainer().ChildCount() > 0 || _placemarksManager->HasAbsoluteHeightNear(location));
}

// While the ground height is unknown, each check with a network leads to another height request.
// The first check then waits for the retry pause, which spaces out these requests.
void SceneManager::StartAutoLoadTimer() {
  StartTimer(AUTO_LOAD_TIMER, _isGroundHeightKnown ? AUTO_LOAD_INTERVAL_SECONDS : RetryPause::FIRST_PAUSE_SECONDS,
             AUTO_LOAD_INTERVAL_SECONDS, [this] { CheckAutoLoad(); });
}

void SceneManager::CheckAutoLoad() {
  UpdateFlatGroundHeight();
  GetLandscapeProvider().CheckLoadNeeded();  // also requests single tiles that have failed
  const bool needsPlacemarks = (!_wasTerrainComplete && GetLandscapeProvider().IsTerrainComplete()) ||
                               _placemarksManager->NeedLoad(_userLocationManager->GetUserLocation());
  const bool needsGroundHeight = !_isGroundHeightKnown && CurrentPhone().System->IsNetworkReachable();
  if (!needsPlacemarks && !needsGroundHeight && !AreHeightsOutOfDate()) return;
  // From here on, the started routine is responsible for the timer. If it kept running, the next
  // check could start a second load beside this one.
  CancelTimer(AUTO_LOAD_TIMER);
  StartRoutine(needsPlacemarks || needsGroundHeight ? LoadMissingData(needsPlacemarks) : RebuildPlacemarks());
}

bool SceneManager::AreHeightsOutOfDate() const {
  constexpr double MIN_REBUILD_INTERVAL_SECONDS = 10;
  // After a build started at second 100, this stays false until second 110, so corrections in
  // quick succession lead to one rebuild.
  return CurrentClock().MonotonicSeconds() - _lastBuildStartedAt >= MIN_REBUILD_INTERVAL_SECONDS &&
         _placemarksManager->AreHeightsOutOfDate();
}

Routine SceneManager::RebuildPlacemarks() {
  const auto layers = SingletonOf<ISceneLayersManager>().GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  // Keeps the centre of the last load, so the same area is built again. The new load is not stored
  // in _newestLoad, because tags and models are not part of it.
  const SceneLoad load =
      _placemarksManager->BeginLoad(_newestLoad.CompanySlug, _newestLoad.TeamSlug, _newestLoad.Centre);
  const auto showingPlacemarks = AsTask(ShowPlacemarks(load, layers, true));
  co_yield showingPlacemarks.Run();
  StartAutoLoadTimer();
}

Routine SceneManager::LoadMissingData(bool needsPlacemarks) {
  if (!_isGroundHeightKnown) {
    // Asks for the height at the origin, because PlaceEllipsoid() works from the ground there. If
    // the timeout of _newestLoad is already over, a height known from the terrain is taken without
    // waiting for the service.
    const auto findingHeight = AsTask(FindEllipsoidalHeight(_newestLoad, GetOrigin()));
    co_yield findingHeight.Run();
    if (const std::optional<float> groundHeight = findingHeight.Result()) {
      _isGroundHeightKnown = true;
      PlaceEllipsoid(groundHeight);
      needsPlacemarks = true;  // the existing placemarks were built for another height of the ellipsoid
    }
  }
  // A preload builds the placemarks anyway, so it comes before the check for corrected heights. In
  // each branch, the timer is started again at the end.
  if (needsPlacemarks)
    co_yield PreloadScene();
  else if (AreHeightsOutOfDate())
    co_yield RebuildPlacemarks();
  else
    StartAutoLoadTimer();
}

// Unlike LoadScene(), this does not clean the scene, move the origin or show the overlay, and it
// does not wait for the tags.
Routine SceneManager::PreloadScene() {
  _log->LogInfo("Scene preload start");
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const auto layers = SingletonOf<ISceneLayersManager>().GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  _newestLoad =
      _placemarksManager->BeginLoad(company->Slug, company->TeamSlug, _userLocationManager->GetUserLocation());
  _wasTerrainComplete = GetLandscapeProvider().IsTerrainComplete();
  const auto showingPlacemarks = AsTask(ShowPlacemarks(_newestLoad, layers));
  co_yield showingPlacemarks.Run();
  LoadTags(_newestLoad);
  _bimModelsLoader->LoadModelsAsync(_newestLoad.CompanySlug, _newestLoad.TeamSlug, _newestLoad.Centre, layers);
  StartAutoLoadTimer();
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

// ---- display settings ----

void SceneManager::ChangeProjectionMode(SceneMode mode) {
  // Stored before the call, because ApplyProjectionMode() gets no argument: code that asks
  // GetCurrentProjectionsMode() must already see the new mode. The setters below keep the same
  // order.
  _sceneMode = mode;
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

// justForUnderground is passed on but not stored, so GetCurrentRenderMode() returns the mode even
// if it was meant only for underground objects.
void SceneManager::SetRenderMode(RenderMode mode, bool justForUnderground) {
  _renderMode = mode;
  _placemarksManager->SetShaderForPlacemarks(mode, justForUnderground);
  _sceneTags->SetRenderMode(mode, justForUnderground);
}

void SceneManager::SetSurfaceGridMode(SurfaceGridMode mode) {
  _surfaceGridMode = mode;
  GetLandscapeProvider().ChangeSurfaceGridMode(mode);
}

}  // namespace plom
