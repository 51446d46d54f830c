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

constexpr int RADIUS = 100;  // metres round the user
constexpr std::size_t TAGS_PER_FRAME = 10;

TagsApiClient Client() { return {AppSettings::Instance().BackendServerUrl, SessionProperties()}; }

}  // namespace

void SceneTags::Initialize(ISceneManager& sceneManager) {
  _sceneManager = &sceneManager;
  _log = LogManager::GetLogger<SceneTags>();
  for (const TagType type : {TagType::Comment, TagType::Success, TagType::Warning, TagType::Critical})
    Icons[type] = TagPicture(type);
}

Routine SceneTags::Load(SceneLoad load, GeoCoordinate originLocation) {
  const int loadNumber = ++_loadNumber;
  _userChanges.clear();
  const std::string team = load.CompanySlug + "/" + load.TeamSlug;
  if (std::exchange(_cachedTeam, team) != team) _cachedTags.clear();
  const auto request = AsTask(Client().GetTagsInRadius(load.CompanySlug, load.TeamSlug, load.Centre, RADIUS));
  const std::shared_ptr<void> requestStopper(
      nullptr, [running = RunCoroutine(request, *this)](void*) mutable { running.Stop(); });
  while (!request.IsCompleted() && !load.Timeout->IsOver()) co_yield NextFrame{};
  if (!request.IsCompleted() || request.IsFaulted()) BuildCachedTags(load, originLocation);
  while (!request.IsCompleted()) co_yield NextFrame{};

  std::vector<TagPtr> tags;
  for (const TagViewModel& tag : request.Result())
    if (!_userChanges.contains(tag.Id)) tags.push_back(std::make_shared<TagViewModel>(tag));
  if (loadNumber != _loadNumber) co_return;
  std::erase_if(_cachedTags, [&](const auto& cached) { return !_userChanges.contains(cached.first); });
  for (const TagPtr& tag : tags) _cachedTags[tag->Id] = tag;
  const auto markersBefore = _loadedTags;
  for (std::size_t i = 0; i < tags.size(); ++i) {
    if (loadNumber != _loadNumber) co_return;
    try {
      if (!_userChanges.contains(tags[i]->Id)) Build(tags[i], tags[i]->GeoLocation.ToGeoCoordinate(), originLocation);
    } catch (...) {
      _log->LogException(std::current_exception());
    }
    if (i % TAGS_PER_FRAME == 0) co_yield NextFrame{};
  }
  if (loadNumber != _loadNumber) co_return;
  for (const auto& [id, tag] : markersBefore) {
    const auto now = _loadedTags.find(id);
    if (now == _loadedTags.end() || now->second != tag || _userChanges.contains(id)) continue;
    if (tag) Destroy(Ref<SceneObject>(&tag->Object()));
    _loadedTags.erase(now);
  }
}

void SceneTags::BuildCachedTags(const SceneLoad& load, const GeoCoordinate& originLocation) {
  for (const auto& [id, tag] : _cachedTags) {
    const GeoCoordinate position = tag->GeoLocation.ToGeoCoordinate();
    if (!_loadedTags.contains(id) && GpsUtils::GetDistance(position, load.Centre) <= RADIUS)
      Build(tag, position, originLocation);
  }
}

void SceneTags::Clear() {
  ++_loadNumber;
  _loadedTags.clear();
  DestroyChildren(_sceneManager->GetTagsRootContainer(), true);
}

void SceneTags::Create(const TagPtr& tag, const GeoCoordinate& tagLocation, const GeoCoordinate& originLocation) {
  _userChanges.insert(tag->Id);
  _cachedTags[tag->Id] = tag;
  Build(tag, tagLocation, originLocation);
}

void SceneTags::Build(const TagPtr& tag, const GeoCoordinate& tagLocation, const GeoCoordinate& originLocation) {
  const Enu position = GpsUtils::GeodeticToEnu(tagLocation.Latitude, tagLocation.Longitude, 0, originLocation.Latitude,
                                               originLocation.Longitude, 0);
  SceneObject& root = _sceneManager->GetTagsRootContainer();
  const Ref<SceneObject> marker = Instantiate(Marker, "Tag", &root);
  marker->SetLocalPosition(Vector3(position.East, 0, position.North));
  auto& controller = *marker->GetInChildren<TagPreviewController>(true);
  controller.Initialize(tag, _sceneManager->GetLandscape());
  controller.TagSelected.AddListener(this,
                                     [this](const TagPtr& selected) { _sceneManager->OnTagSelected.Invoke(selected); });
  auto& onSurface = marker->Add<OnSurfaceObject>();
  onSurface.Init(tagLocation.Altitude,
                 {&root, &_sceneManager->GetLandscape(), &_sceneManager->GetOnSurfaceModeChanged(),
                  _sceneManager->GetFlatGroundHeight()});
  onSurface.UpdateHeight();
  if (const auto* renderer = marker->GetInChildren<Renderer>(true))
    _markerShader = renderer->SharedMaterial()->Shader();
  if (_renderMode != RenderMode::TransparentMode) ApplyRenderMode(controller);

  Ref<TagPreviewController>& kept = _loadedTags[tag->Id];
  if (kept) Destroy(Ref<SceneObject>(&kept->Object()));
  kept = &controller;
}

Ref<TagPreviewController> SceneTags::Find(const Guid& tagId) const {
  const auto found = _loadedTags.find(tagId);
  if (found != _loadedTags.end()) return found->second;
  WriteLog(LogKind::Error, Format("Tag with ID {0}  doesn`t exists", tagId));
  return nullptr;
}

void SceneTags::RemoveFromScene(const Guid& tagId) {
  _userChanges.insert(tagId);
  _cachedTags.erase(tagId);
  const auto found = _loadedTags.find(tagId);
  if (found == _loadedTags.end())
    return WriteLog(LogKind::Error, Format("Tag with ID {0} already removed or hasn`t been added yet", tagId));
  if (found->second) Destroy(Ref<SceneObject>(&found->second->Object()));
  _loadedTags.erase(found);
}

void SceneTags::Remove(const Guid& tagId) {
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const Ref<TagPreviewController> marker = Find(tagId);
  const TagPtr tag = marker ? marker->TagModel : nullptr;
  // The location of a tag that is not in the scene is unknown, so the user's location is sent. ResolveTag() then
  // searches there: it may not find the tag, but notices if the service fails.
  TagViewModel record;
  record.Id = tagId;
  const GeoCoordinate userLocation = SingletonOf<IUserLocationManager>().GetUserLocation();
  record.GeoLocation = {userLocation.Latitude, userLocation.Longitude};
  Task<> removalRequest(Client().ResolveTag(company->Slug, company->TeamSlug, tag ? *tag : record));
  removalRequest.ContinueWith([this, tagId, tag, company](const Task<>& task) {
    const std::exception_ptr failure = task.Exception();
    if (failure) {
      _log->LogException(failure);
      // Shows the tag again, because it may still exist, and the user can then try again to remove it.
      const bool isMissing = tag && !_loadedTags.contains(tagId);
      if (isMissing && company == ExecutionContext::Instance().ActiveCompany())
        Create(tag, tag->GeoLocation.ToGeoCoordinate(), SingletonOf<IUserLocationManager>().GetOriginLocation());
    } else if (_loadedTags.contains(tagId)) {
      RemoveFromScene(tagId);  // a load has added the tag again: its request was sent before the removal
    } else {
      _userChanges.insert(tagId);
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
  for (const auto& [id, tag] : _loadedTags)
    if (tag) ApplyRenderMode(*tag);
}

void SceneTags::ApplyRenderMode(TagPreviewController& tag) const {
  if (_isRenderModeJustForUnderground && !tag.IsUnderground()) return;
  const bool hasPit = _renderMode != RenderMode::TransparentMode;
  if (auto* renderer = tag.Object().GetInChildren<Renderer>(true))
    renderer->OwnMaterial().SetShader(hasPit ? ShaderOf(_renderMode) : _markerShader);
}

}  // namespace plom
