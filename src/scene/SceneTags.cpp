/*
 * Keeps the tag markers in the scene in step with the server. Load() is a coroutine that runs over
 * many frames, so other calls can change the tags while it is suspended. It shares three fields
 * with them: _loadNumber tells an outdated load to stop, _changedTagIds lists tags whose local
 * state wins over the response, and _cachedTags fills in when the request fails or is late.
 * Load(), BuildCachedTags() and Create() all make markers through Build(). Initialize() has to run
 * first, because it stores the scene manager and the log.
 */
#include "SceneTags.h"

#include "AppSettings.h"
#include "EngineLog.h"
#include "ExecutionContext.h"
#include "GpsUtils.h"
#include "INotificationManager.h"
#include "IUserLocationManager.h"
#include "LogManager.h"
#include "OnSurface.h"
#include "Refusal.h"
#include "Renderer.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "Sending.h"
#include "TagsApiClient.h"
#include "Task.h"

namespace plom {
namespace {

constexpr int TAG_RADIUS = 100;  // metres round the load's centre
constexpr std::size_t TAGS_PER_FRAME = 10;

TagsApiClient CreateTagsClient() { return {AppSettings::Instance().BackendServerUrl, SessionProperties()}; }

}  // namespace

void SceneTags::Initialize(ISceneManager& sceneManager) {
  _sceneManager = &sceneManager;
  _log = LogManager::GetLogger<SceneTags>();
  for (const TagType type : {TagType::Comment, TagType::Success, TagType::Warning, TagType::Critical})
    TagPictures[type] = CreateTagPicture(type);
}

Routine SceneTags::Load(SceneLoad load, GeoCoordinate originLocation) {
  // A newer Load() or a Clear() also raises the number, so a suspended load finds a different
  // number when it resumes, and ends.
  const int loadNumber = ++_loadNumber;
  _changedTagIds.clear();
  const std::string teamKey = load.CompanySlug + "/" + load.TeamSlug;
  // exchange() returns the previous key, so the cache is emptied just when the team differs from
  // that of the last load.
  if (std::exchange(_cachedTeamKey, teamKey) != teamKey) _cachedTags.clear();
  const auto tagsRequest =
      AsTask(CreateTagsClient().GetTagsInRadius(load.CompanySlug, load.TeamSlug, load.Centre, TAG_RADIUS));
  // A shared_ptr runs its deleter even for a null pointer. The request is thus stopped whenever
  // this coroutine ends, also by an exception or an early co_return.
  const std::shared_ptr<void> requestStopper(
      nullptr, [runningRequest = RunCoroutine(tagsRequest, *this)](void*) mutable { runningRequest.Stop(); });
  while (!tagsRequest.IsCompleted() && !load.Timeout->IsOver()) co_yield NextFrame{};
  // After a timeout the load shows cached tags but goes on waiting, so a late response still
  // replaces them.
  if (!tagsRequest.IsCompleted() || tagsRequest.IsFaulted()) BuildCachedTags(load, originLocation);
  while (!tagsRequest.IsCompleted()) co_yield NextFrame{};

  std::vector<TagPtr> tags;
  for (const TagViewModel& tag : tagsRequest.Result())
    if (!_changedTagIds.contains(tag.Id)) tags.push_back(std::make_shared<TagViewModel>(tag));
  if (loadNumber != _loadNumber) co_return;
  // Only tags changed during the load survive here; the response then fills the cache again. With
  // A, B and C cached, C changed, and B and D in the response, the cache ends up with B, C and D.
  std::erase_if(_cachedTags, [&](const auto& cached) { return !_changedTagIds.contains(cached.first); });
  for (const TagPtr& tag : tags) _cachedTags[tag->Id] = tag;
  // This has to be a copy, because Build() overwrites entries of _loadedTags. The loop at the end
  // compares both maps to find markers that were not replaced.
  const auto previousMarkers = _loadedTags;
  for (std::size_t i = 0; i < tags.size(); ++i) {
    // Needed in each round, because another load or Clear() may have run during the co_yield
    // below.
    if (loadNumber != _loadNumber) co_return;
    try {
      // Checks the changes again, because the user may have created or removed this tag while
      // earlier ones were being built. An exception costs just this tag, not the rest of the load.
      if (!_changedTagIds.contains(tags[i]->Id)) Build(tags[i], tags[i]->GeoLocation.ToGeoCoordinate(), originLocation);
    } catch (...) {
      _log->LogException(std::current_exception());
    }
    // Spreads the work over frames. With 25 tags, it pauses after indices 0, 10 and 20.
    if (i % TAGS_PER_FRAME == 0) co_yield NextFrame{};
  }
  if (loadNumber != _loadNumber) co_return;
  // Removes markers of tags that the response no longer has. If A and B were shown and the
  // response has B and C, B has a new marker by now and is skipped, while A still has its old one
  // and is destroyed. Tags changed by the user are left alone.
  for (const auto& [id, marker] : previousMarkers) {
    const auto storedMarker = _loadedTags.find(id);
    if (storedMarker == _loadedTags.end() || storedMarker->second != marker || _changedTagIds.contains(id)) continue;
    if (marker) Destroy(Ref<SceneObject>(&marker->Object()));
    _loadedTags.erase(storedMarker);
  }
}

// Adds only tags without a marker, so markers already shown stay. The distance is checked because
// the cache may come from a load with another centre.
void SceneTags::BuildCachedTags(const SceneLoad& load, const GeoCoordinate& originLocation) {
  for (const auto& [id, tag] : _cachedTags) {
    const GeoCoordinate tagLocation = tag->GeoLocation.ToGeoCoordinate();
    if (!_loadedTags.contains(id) && GpsUtils::GetDistance(tagLocation, load.Centre) <= TAG_RADIUS)
      Build(tag, tagLocation, originLocation);
  }
}

void SceneTags::Clear() {
  // Stops a suspended load, which would otherwise add markers to the emptied scene.
  ++_loadNumber;
  _loadedTags.clear();
  DestroyChildren(_sceneManager->GetTagsRootContainer(), true);
}

void SceneTags::Create(const TagPtr& tag, const GeoCoordinate& tagLocation, const GeoCoordinate& originLocation) {
  // Keeps a running load from replacing or removing this tag because of a response that does not
  // know it yet.
  _changedTagIds.insert(tag->Id);
  _cachedTags[tag->Id] = tag;
  Build(tag, tagLocation, originLocation);
}

void SceneTags::Build(const TagPtr& tag, const GeoCoordinate& tagLocation, const GeoCoordinate& originLocation) {
  // Both altitudes are 0 because just the horizontal offset is used. A tag 3 m east and 4 m north
  // of the origin gets the local position (3, 0, 4); the OnSurfaceObject below takes care of the
  // height.
  const Enu offsetFromOrigin = GpsUtils::GeodeticToEnu(tagLocation.Latitude, tagLocation.Longitude, 0,
                                                       originLocation.Latitude, originLocation.Longitude, 0);
  SceneObject& tagsRoot = _sceneManager->GetTagsRootContainer();
  const Ref<SceneObject> marker = Instantiate(MarkerTemplate, "Tag", &tagsRoot);
  marker->SetLocalPosition(Vector3(offsetFromOrigin.East, 0, offsetFromOrigin.North));
  auto& markerController = *marker->GetInChildren<TagPreviewController>(true);
  markerController.Initialize(tag, _sceneManager->GetLandscape());
  markerController.TagSelected.AddListener(
      this, [this](const TagPtr& selected) { _sceneManager->OnTagSelected.Invoke(selected); });
  auto& surfaceFollower = marker->Add<OnSurfaceObject>();
  surfaceFollower.Init(tagLocation.Altitude,
                       {&tagsRoot, &_sceneManager->GetLandscape(), &_sceneManager->GetOnSurfaceModeChanged(),
                        _sceneManager->GetFlatGroundHeight()});
  surfaceFollower.UpdateHeight();
  if (const auto* renderer = marker->GetInChildren<Renderer>(true))
    _defaultMarkerShader = renderer->SharedMaterial()->Shader();
  // A new marker already has the shader for TransparentMode, so nothing needs to be applied then.
  if (_renderMode != RenderMode::TransparentMode) ApplyRenderModeToMarker(markerController);

  // The entry is replaced last, so an exception further up leaves the tag's earlier marker in the
  // map. For a new tag, operator[] adds a null entry, and nothing is destroyed.
  Ref<TagPreviewController>& storedMarker = _loadedTags[tag->Id];
  if (storedMarker) Destroy(Ref<SceneObject>(&storedMarker->Object()));
  storedMarker = &markerController;
}

Ref<TagPreviewController> SceneTags::Find(const Guid& tagId) const {
  const auto foundTag = _loadedTags.find(tagId);
  if (foundTag != _loadedTags.end()) return foundTag->second;
  WriteLog(LogKind::Error, Format("Tag with ID {0}  doesn`t exists", tagId));
  return nullptr;
}

void SceneTags::RemoveFromScene(const Guid& tagId) {
  // Done before the search for the marker, so that a running load does not add the tag even if it
  // has no marker yet.
  _changedTagIds.insert(tagId);
  _cachedTags.erase(tagId);
  const auto foundTag = _loadedTags.find(tagId);
  if (foundTag == _loadedTags.end())
    return WriteLog(LogKind::Error, Format("Tag with ID {0} already removed or hasn`t been added yet", tagId));
  if (foundTag->second) Destroy(Ref<SceneObject>(&foundTag->second->Object()));
  _loadedTags.erase(foundTag);
}

// Takes the marker away without waiting for the server's confirmation. If the request fails, the
// continuation creates it again from the tag model, which is fetched before RemoveFromScene()
// drops the marker.
void SceneTags::Remove(const Guid& tagId) {
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const Ref<TagPreviewController> marker = Find(tagId);
  const TagPtr tag = marker ? marker->TagModel : nullptr;
  // If the tag is not in the scene, its location is unknown, so the user's location is used instead.
  // RemoveTagIfExists() needs a location if the server does not find the tag: it then searches for tags there, to see
  // if the service works and the tag was really deleted.
  TagViewModel tagAtUserLocation;
  tagAtUserLocation.Id = tagId;
  const GeoCoordinate userLocation = SingletonOf<IUserLocationManager>().GetUserLocation();
  tagAtUserLocation.GeoLocation = {userLocation.Latitude, userLocation.Longitude};
  Task<> removalRequest(
      CreateTagsClient().RemoveTagIfExists(company->Slug, company->TeamSlug, tag ? *tag : tagAtUserLocation));
  // The company is captured to compare it with the active one later. A failed removal then does
  // not put the tag into the scene of another company.
  removalRequest.ContinueWith([this, tagId, tag, company](const Task<>& task) {
    const std::exception_ptr failure = task.Exception();
    if (failure) {
      _log->LogException(failure);
      // Shows the tag again, because it may still exist, and the user can then try again to remove it.
      const bool isTagMissing = tag && !_loadedTags.contains(tagId);
      if (isTagMissing && company == ExecutionContext::Instance().ActiveCompany())
        Create(tag, tag->GeoLocation.ToGeoCoordinate(), SingletonOf<IUserLocationManager>().GetOriginLocation());
    } else if (_loadedTags.contains(tagId)) {
      RemoveFromScene(tagId);  // a load has added the tag again, because the server still had it
    } else {
      // Marks the tag once more, because a load that began after RemoveFromScene() has cleared the
      // set, and its response may still contain the tag.
      _changedTagIds.insert(tagId);
      _cachedTags.erase(tagId);
    }
    if (FindComponent<INotificationManager>())
      ReportOutcome(failure, "SystemMessages/tag_resolved_message", "SystemMessages/tag_deletion_failed");
    if (failure) _sceneManager->ReloadTags();
  });
  RunCoroutine(removalRequest, *this);
  RemoveFromScene(tagId);
}

void SceneTags::SetRenderMode(RenderMode mode, bool justForUnderground) {
  _renderMode = mode;
  _isRenderModeJustForUnderground = justForUnderground;
  if (_loadedTags.empty()) WriteLog(LogKind::Info, "No one tag loaded to the scene");
  for (const auto& [id, marker] : _loadedTags)
    if (marker) ApplyRenderModeToMarker(*marker);
}

void SceneTags::ApplyRenderModeToMarker(TagPreviewController& marker) const {
  if (_isRenderModeJustForUnderground && !marker.IsUnderground()) return;
  // True in every mode except TransparentMode, which gives the marker back the shader that Build()
  // remembered.
  const bool isPitOpen = _renderMode != RenderMode::TransparentMode;
  if (auto* renderer = marker.Object().GetInChildren<Renderer>(true))
    renderer->OwnMaterial().SetShader(isPitOpen ? ShaderOf(_renderMode) : _defaultMarkerShader);
}

}  // namespace plom
