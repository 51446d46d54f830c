#include "BimModelsLoader.h"

#include "AppSettings.h"
#include "ExecutionContext.h"
#include "MeshConverters.h"
#include "NotifyUser.h"
#include "Refusal.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "Task.h"

namespace plom {
namespace {

// Vertices of one frame; those that can be selected cost twice as much.
int CostOfI3s(const BimNodeViewModel& node, std::size_t vertices) {
  constexpr int INTERACTION_OVERHEAD_RATIO = 2;
  return static_cast<int>(vertices) * (node.IsInteractive ? INTERACTION_OVERHEAD_RATIO : 1);
}
int CostOfIModel(const BimNodeViewModel&, std::size_t vertices) { return static_cast<int>(vertices); }
int CostOfGlb(const BimNodeViewModel&, std::size_t) { return 1; }

constexpr MeshBuilder::FrameBudget I3S_PACE{2000, &CostOfI3s}, IMODEL_PACE{50, &CostOfIModel},
    GLB_PACE{100, &CostOfGlb};

constexpr const char* ALL_SOURCES = "";  // beside each one's slug

// What all versions of a node have in common; nothing where the id does not tell.
std::optional<std::pair<Guid, std::string>> NameOf(const std::string& compositeId) {
  try {
    const auto parts = BimNodeViewModel::ParseCompositeId(compositeId);
    return std::pair(parts.Source, parts.Third);
  } catch (const std::invalid_argument&) {
    return std::nullopt;
  }
}

bool Contains(const std::vector<Guid>& ids, const Guid& id) { return std::ranges::find(ids, id) != ids.end(); }

}  // namespace

std::string BimModelsLoader::Request::Description() const { return CompanySlug + ", team " + TeamSlug + "."; }

void BimModelsLoader::TellFailure(const std::string& message, const std::exception_ptr& cause) {
  if (!_failures.ShouldLog(message + MessageOf(cause))) return;
  try {
    try {
      std::rethrow_exception(cause);
    } catch (...) {
      std::throw_with_nested(std::runtime_error(message));
    }
  } catch (...) {
    _log->LogException(std::current_exception());
  }
}

void BimModelsLoader::OnCreated() {
  _log = LogManager::GetLogger<BimModelsLoader>();
  _apiClient = std::make_unique<BimApiClient>(AppSettings::Instance().BackendServerUrl, SessionProperties());
  _messengerHub = std::make_shared<MessageHub>();
  _materialsManager =
      std::make_shared<BimModelsMaterialsManager>(Material("Custom/TransparentSetting"), DefaultShadingModes());
  _nodeBinConverters = {{BimNodeType::I3sMesh, std::make_shared<I3sMeshConverter>()},
                        {BimNodeType::IModel, std::make_shared<IModelConverter>()},
                        {BimNodeType::GlbModel, std::make_shared<GlbModelConverter>()}};
  _messengerHub->Subscribe<BimNodeChunkRenderedMessage>(this, [this](const auto& message) {
    if (const auto node = _nodes.find(message.NodeId); node != _nodes.end()) --*node->second.RemainingChunks;
  });
  _messengerHub->Subscribe<BimNodeEndedMessage>(this, [this](const auto& message) {
    if (message.HasFailed) _missing[message.NodeId];
  });
}

void BimModelsLoader::OnFirstFrame() {
  _sceneManager = &SingletonOf<ISceneManager>();
  _sceneLayersManager = &SingletonOf<ISceneLayersManager>();
  _userLocationManager = &SingletonOf<IUserLocationManager>();
  _progressDisplay = FindComponent<IBimLoadProgressManager>();  // before thousands of placemarks lengthen the search
  AddMeshBuilders();
}

void BimModelsLoader::AddMeshBuilders() {
  MeshBuilder::Dependencies neighbours;
  neighbours.MaterialFactory = _materialsManager;
  neighbours.Pictures = _pictures;
  neighbours.Hub = _messengerHub;
  neighbours.InteractionConfigurator = {_sceneManager, &SingletonOf<ICursorState>()};
  neighbours.ContainerOf = [this](const BimNodeViewModel& node) -> SceneObject& {
    Ref<SceneObject>& container = _nodes.at(node.CompositeId).Container;
    if (!container)
      container = CreateNodeContainer(node, *_sceneManager, *_userLocationManager, IsLayerActive(node.LayerGroup));
    return *container;
  };
  neighbours.OnNodeFailed = [this](const BimNodeViewModel& node, std::exception_ptr failure) {
    FailUnreadableNode(node.CompositeId, failure);
  };
  const auto object = SceneObject::Create("BimMeshBuilders", &Object());
  for (const auto& [type, pace] : {std::pair(BimNodeType::IModel, IMODEL_PACE),
                                   {BimNodeType::I3sMesh, I3S_PACE},
                                   {BimNodeType::GlbModel, GLB_PACE}}) {
    neighbours.BinConverter = _nodeBinConverters.at(type);
    object->Add<MeshBuilder>(neighbours, pace);
  }
}

// ---- loading ----

void BimModelsLoader::LoadModelsAsync(const std::string& companySlug, const std::string& teamSlug,
                                      const GeoCoordinate& loadCenter, const std::vector<Guid>& activeSceneLayers,
                                      std::function<void()> onCompleteCallback) {
  BeginLoad({companySlug, teamSlug, loadCenter, activeSceneLayers, _loads.get_token()}, std::move(onCompleteCallback));
}

void BimModelsLoader::LoadModelsAsync(const std::string& companySlug, const std::string& teamSlug,
                                      const GeoCoordinate& minPoint, const GeoCoordinate& maxPoint,
                                      const std::vector<Guid>& activeSceneLayers,
                                      std::function<void()> onCompleteCallback) {
  BeginLoad(
      {companySlug, teamSlug, minPoint, activeSceneLayers, _loads.get_token(), GeoBoundingBox(minPoint, maxPoint)},
      std::move(onCompleteCallback));
}

void BimModelsLoader::BeginLoad(const Request& request, std::function<void()> onComplete) {
  _hasLoaded = true;
  StartSceneLayersHandlers(false);
  RemoveFarModels();
  StartRoutine(Load(std::make_shared<const Request>(request), std::move(onComplete)));
}

Routine BimModelsLoader::Load(RequestPtr request, std::function<void()> onComplete) {
  if (!request->Layers.empty()) co_yield LoadBimSources(request);
  if (!request->Layers.empty() && !request->Stop.stop_requested() && !_cachedBimSources.empty()) {
    const auto tracker = std::make_shared<BimDataProgressTracker>(_messengerHub);
    if (!_progressDisplay) _progressDisplay = FindComponent<IBimLoadProgressManager>();
    if (_progressDisplay) _progressDisplay->SetupNewProgress(tracker);
    std::vector<RoutineHandle> queries;
    for (const BimSourceViewModel& source : _cachedBimSources)
      queries.push_back(StartRoutine(LoadBimSourceNodes(request, source, tracker)));
    while (std::ranges::any_of(queries, &RoutineHandle::IsRunning)) co_yield NextFrame{};
    tracker->CompleteSetup();
    while (!tracker->IsCompleted() && !request->Stop.stop_requested()) co_yield NextFrame{};
    if (!tracker->IsCompleted()) tracker->CancelLoad();
  }
  if (!request->Stop.stop_requested()) TellWhatIsMissing();
  if (onComplete) onComplete();
}

Routine BimModelsLoader::LoadBimSources(RequestPtr request) {
  if (!_cachedBimSources.empty()) co_return;
  const auto asking = _apiClient->GetBimSourcesListAsync(request->CompanySlug, request->TeamSlug, request->Stop);
  co_yield asking;
  if (request->Stop.stop_requested()) co_return;
  try {
    _cachedBimSources = asking.Result();
    _missing.erase(ALL_SOURCES);
  } catch (...) {
    FailSearch(ALL_SOURCES, "Unable to load bim sources for company " + request->Description());
  }
}

Routine BimModelsLoader::LoadBimSourceNodes(RequestPtr request, BimSourceViewModel source,
                                            BimDataProgressTrackerPtr tracker) {
  const int radius =
      source.Type == BimSourceType::SceneService ? SCENE_SERVICE_LOADING_RADIUS_IN_METERS : LOADING_RADIUS_IN_METERS;
  const auto asking =
      request->Box ? _apiClient->GetSceneLayerNodesAsync(request->CompanySlug, request->TeamSlug, source.Slug,
                                                         *request->Box, request->Layers, true, request->Stop)
                   : _apiClient->GetSceneLayerNodesAsync(request->CompanySlug, request->TeamSlug, source.Slug,
                                                         request->LoadCenter, radius, request->Layers, request->Stop);
  co_yield asking;
  if (request->Stop.stop_requested()) co_return;
  std::vector<BimNodeViewModel> nodes;
  try {
    nodes = asking.Result();
    _missing.erase(source.Slug);
  } catch (...) {
    FailSearch(source.Slug,
               "Unable to get nodes for company " + request->Description() + " Data source " + source.Slug + ".");
  }
  if (nodes.empty()) co_return;

  const auto sourceTracker = tracker->CreateSourceTracker(source, nodes);
  std::vector<std::string> coming;
  for (const BimNodeViewModel& node : nodes) {
    const auto known = _nodes.find(node.CompositeId);
    if (known != _nodes.end() && known->second.RemainingChunks == 0) {
      sourceTracker->ForceComplete(node.CompositeId);
      continue;
    }
    if (IsKnownAsUnreadable(node.CompositeId)) {
      sourceTracker->ReportIssue(node.CompositeId);
      continue;
    }
    coming.push_back(node.CompositeId);
    if (known != _nodes.end()) {  // with an earlier load
      if (const auto count = known->second.RemainingChunks) sourceTracker->ExpectChunks(node.CompositeId, *count);
      continue;
    }
    if (source.Type == BimSourceType::IModel) RemoveOlderVersions(node, nodes);
    const Node& entry = _nodes[node.CompositeId] = {request, node.LayerGroup};
    StartRoutine(LoadBimNodeData(request, std::make_shared<const BimNodeViewModel>(node), sourceTracker,
                                 entry.Stop.get_token()));
  }
  sourceTracker->OnCancelled.AddListener(this, [this, coming](const std::string&) {
    for (const std::string& id : coming)
      if (const auto node = _nodes.find(id); node != _nodes.end() && node->second.RemainingChunks != 0)
        RemoveNode(id, false);
  });
}

Routine BimModelsLoader::LoadBimNodeData(RequestPtr request, BimNodePtr node, BimSourceProgressTrackerPtr tracker,
                                         std::stop_token stop) {
  const auto fetch = [&](BimNodeResourceType type, ProgressTrackerDelegate progress) {
    return _apiClient->GetNodeResourceAsync(request->CompanySlug, request->TeamSlug, node->CompositeId, type,
                                            std::move(progress), stop);
  };
  const auto mesh = fetch(BimNodeResourceType::Mesh,
                          [tracker](const std::string& id, float share) { tracker->TrackNodeLoadProgress(id, share); });
  std::optional<Async<BytesPtr>> texture;
  if (node->Type == BimNodeType::I3sMesh && node->Metadata && node->Metadata->HasTexture())
    texture = fetch(BimNodeResourceType::Texture, {});
  co_yield mesh;
  if (texture) co_yield *texture;
  if (stop.stop_requested()) {
    _log->LogInfo("Node load was cancelled " + request->Description() + " Node " + node->CompositeId + ".");
    co_return;
  }
  NodeResources resources;
  try {
    if (texture) resources.Texture = texture->Result();
  } catch (...) {
    _log->LogException(std::current_exception());  // it stands without
  }
  try {
    resources.Mesh = mesh.Result();
  } catch (...) {
    FailNode(node->CompositeId, std::current_exception());
    AskAgainLater();
    co_return;
  }
  _pause.Reset();
  try {
    ConvertNode(node, resources, stop);
  } catch (...) {
    FailUnreadableNode(node->CompositeId, std::current_exception());
  }
}

void BimModelsLoader::ConvertNode(const BimNodePtr& node, const NodeResources& resources, const std::stop_token& stop) {
  const auto converter = _nodeBinConverters.find(node->Type);
  if (converter == _nodeBinConverters.end()) throw std::runtime_error("The node is of an unknown type.");
  const int count = resources.Mesh->empty() ? 0 : converter->second->QueueForConversion(node, resources, stop);
  _nodes.at(node->CompositeId).RemainingChunks = count;
  if (count > 0)
    _messengerHub->Publish(BimNodeChunksCountCalculatedMessage{node->CompositeId, count});
  else
    _messengerHub->Publish(BimNodeEndedMessage{node->CompositeId, false});
}

// Nobody knows what stands there. Without a network the records tell of it.
void BimModelsLoader::FailSearch(const std::string& searched, const std::string& message) {
  const std::exception_ptr failure = std::current_exception();
  TellFailure(message, failure);
  if (!IsRefused(failure) && !IsConnectionLost(failure)) _missing[searched];
  AskAgainLater();
}

void BimModelsLoader::FailNode(const std::string& id, std::exception_ptr failure) {
  const auto node = _nodes.find(id);
  if (node == _nodes.end()) return;
  TellFailure("Unable to load nodes for company " + node->second.Load->Description() + " Node " + id + ".", failure);
  RemoveNode(id, true);
}

// It has come whole, so that another copy will hardly be better: one more try, then ever more seldom.
void BimModelsLoader::FailUnreadableNode(const std::string& id, std::exception_ptr failure) {
  if (!_nodes.contains(id)) return;
  FailNode(id, failure);
  Missing& missing = _missing[id];
  ++missing.UnreadableAnswers;
  if (!missing.AskingAgain.IsRunning()) missing.AskingAgain = StartRoutine(AskAgainAfter(&missing.Pause));
}

bool BimModelsLoader::IsKnownAsUnreadable(const std::string& id) const {
  const auto missing = _missing.find(id);
  return missing != _missing.end() && missing->second.UnreadableAnswers > 1 && missing->second.AskingAgain.IsRunning();
}

void BimModelsLoader::TellWhatIsMissing() {
  bool hasNews = false;
  for (auto& [id, missing] : _missing) hasNews |= !std::exchange(missing.IsTold, true);
  if (hasNews && FindComponent<INotificationManager>())
    NotifyUser(NotificationType::Warning, "Models/bim_progress_details_warning");
}

// Whoever stands before a building that has not come sees it when the service answers again.
void BimModelsLoader::AskAgainLater() {
  if (!_askingAgain.IsRunning()) _askingAgain = StartRoutine(AskAgainAfter(&_pause));
}

Routine BimModelsLoader::AskAgainAfter(RetryPause* pause) {
  co_yield pause->Wait();
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const Request request{company->Slug, company->TeamSlug, _userLocationManager->GetUserLocation(),
                        _sceneLayersManager->GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All),
                        _loads.get_token()};
  StartRoutine(Load(std::make_shared<const Request>(request), {}));
}

// ---- what stands ----

void BimModelsLoader::RemoveNode(const std::string& id, bool hasFailed) {
  auto removed = _nodes.extract(id);
  Node& node = removed.mapped();
  node.Stop.request_stop();
  Destroy(node.Container);
  if (hasFailed || node.RemainingChunks != 0) _messengerHub->Publish(BimNodeEndedMessage{removed.key(), hasFailed});
}

void BimModelsLoader::RemoveOlderVersions(const BimNodeViewModel& node, const std::vector<BimNodeViewModel>& current) {
  const auto isCurrent = [&](const std::string& id) {
    return std::ranges::find(current, id, &BimNodeViewModel::CompositeId) != current.end();
  };
  const auto name = NameOf(node.CompositeId);
  std::vector<std::string> older;
  for (const auto& [id, standing] : _nodes)
    if (name && NameOf(id) == name && !isCurrent(id)) older.push_back(id);
  for (const std::string& id : older) RemoveNode(id, false);
}

// The nearest wall counts: a large building may reach to the user from afar.
void BimModelsLoader::RemoveFarModels() {
  const Vector3 user = MainCamera().Position();
  std::vector<std::string> far;
  for (const auto& [id, node] : _nodes) {
    if (node.RemainingChunks != 0 || !node.Container) continue;
    const Bounds bounds = GetObjectBounds(*node.Container);
    const Vector3 nearest = glm::clamp(user, bounds.Minimum, bounds.Maximum);
    if (glm::length(Vector2(nearest.x - user.x, nearest.z - user.z)) > KEEPING_RADIUS_IN_METERS) far.push_back(id);
  }
  for (const std::string& id : far) RemoveNode(id, false);
}

void BimModelsLoader::ClearAllModels() {
  StopSceneLayerHandlers();
  _askingAgain.Stop();
  for (auto& [id, missing] : _missing) missing.AskingAgain.Stop();
  _missing.clear();
  _pause.Reset();
  _hasLoaded = false;
  _loads.request_stop();
  _loads = {};
  while (!_nodes.empty()) RemoveNode(std::string(_nodes.begin()->first), false);
  _cachedBimSources.clear();
}

void BimModelsLoader::StartSceneLayersHandlers(bool updateLayersState) {
  StopSceneLayerHandlers();
  if (!_hasLoaded) return;
  _sceneLayersManager->OnActiveSceneLayersChanged.AddListener(this, &BimModelsLoader::ActiveSceneLayersChanged);
  if (!updateLayersState) return;
  const SceneLayersOptions options = _sceneLayersManager->GetSceneLayersOptions();
  const std::vector<Guid>& active = options.ActiveSceneLayers(LayersGroup::All);
  std::vector<Guid> removed;
  for (const auto& [id, node] : _nodes)
    if (!Contains(active, node.Layer) && !Contains(removed, node.Layer)) removed.push_back(node.Layer);
  ActiveSceneLayersChanged(LayersGroup::All, options, active, removed);
}

void BimModelsLoader::StopSceneLayerHandlers() {
  if (_sceneLayersManager)
    _sceneLayersManager->OnActiveSceneLayersChanged.RemoveListener(this, &BimModelsLoader::ActiveSceneLayersChanged);
}

void BimModelsLoader::ActiveSceneLayersChanged(LayersGroup, const SceneLayersOptions&, const std::vector<Guid>& added,
                                               const std::vector<Guid>& removed) {
  for (const auto& [id, node] : _nodes) {
    if (!node.Container) continue;
    if (Contains(removed, node.Layer)) node.Container->SetActive(false);
    if (Contains(added, node.Layer)) node.Container->SetActive(true);
  }
  if (added.empty()) return;
  const ExecutionContext& context = ExecutionContext::Instance();
  LoadModelsAsync(context.ActiveCompany()->Slug, context.ActiveCompanyTeamSlug(),
                  _userLocationManager->GetUserLocation(), added);
}

bool BimModelsLoader::IsLayerActive(const Guid& layer) const {
  return Contains(_sceneLayersManager->GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All), layer);
}

void BimModelsLoader::ChangeSurfaceShadingType(SurfaceShadingType newShadingType) {
  _materialsManager->ChangeShadingMode(newShadingType);
}

}  // namespace plom
