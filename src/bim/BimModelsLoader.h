// Loads the models of buildings around the user, and shows those of the selected layers. If several loads need the same
// node, it is downloaded only once.
#pragma once

#include "FailureLogThrottle.h"
#include "GeoBoundingBox.h"
#include "IBimLoadProgressManager.h"
#include "ISceneLayersManager.h"
#include "ISceneManager.h"
#include "IUserLocationManager.h"
#include "LogManager.h"
#include "MeshBuilder.h"
#include "RetryPause.h"

namespace plom {

class BimModelsLoader : public Component {
 public:
  static constexpr int SCENE_SERVICE_LOADING_RADIUS_IN_METERS = 50;
  static constexpr int LOADING_RADIUS_IN_METERS = 120;  // for all sources except scene services
  static constexpr float REMOVAL_DISTANCE_IN_METERS = 300;

  void OnCreated() override;
  void OnFirstFrame() override;
  void OnEveryFrame() override { _textures->PrepareNextTextures(); }

  // Loads the models around loadCenter. Calls onCompleteCallback when all are in the scene, have failed or were
  // cancelled. If models cannot be loaded, requests them again later, and usually warns the user once. Removes models
  // far away from the user. A later load restores them when the user comes back.
  void LoadModelsAsync(const std::string& companySlug, const std::string& teamSlug, const GeoCoordinate& loadCenter,
                       const std::vector<Guid>& activeSceneLayers, std::function<void()> onCompleteCallback = {});
  // Loads the models in a box, which is given by its south-west and north-east corners.
  void LoadModelsAsync(const std::string& companySlug, const std::string& teamSlug, const GeoCoordinate& minPoint,
                       const GeoCoordinate& maxPoint, const std::vector<Guid>& activeSceneLayers,
                       std::function<void()> onCompleteCallback = {});
  // Removes all models from the scene, and cancels all loads.
  void ClearAllModels();

  // Shows, hides and loads models when the user selects other layers, until StopSceneLayerHandlers(). Has no effect
  // before the scene's first load. If updateLayersState is true, also applies the current selection at once.
  void StartSceneLayersHandlers(bool updateLayersState);
  void StopSceneLayerHandlers();
  void ChangeSurfaceShadingType(SurfaceShadingType newShadingType);

 private:
  struct Request {
    std::string CompanySlug, TeamSlug;
    GeoCoordinate LoadCenter;
    std::vector<Guid> Layers;
    std::stop_token Stop;
    std::optional<GeoBoundingBox> Box = {};  // if set, models are loaded in this box, not in a circle

    std::string Description() const;
  };
  using RequestPtr = std::shared_ptr<const Request>;

  // A node that is in the scene or being loaded.
  struct Node {
    RequestPtr LoadRequest;
    Guid LayerId;
    std::stop_source Stop = {};
    std::optional<int> RemainingChunks = {};  // nullopt during the download; 0: the node is complete
    Ref<SceneObject> Container = {};          // null before the first mesh
  };

  // A node, a list of nodes or the list of sources that could not be loaded completely.
  struct MissingModel {
    bool IsReportedToUser = false;
    int UnreadableDownloadCount = 0;
    RetryPause RetryDelay{RetryPause::FIRST_PAUSE_SECONDS, MAX_RETRY_DELAY_SECONDS};  // for nodes that cannot be read
    RoutineHandle RetryRoutine = {};

    ~MissingModel() { RetryRoutine.Stop(); }  // the routine uses RetryDelay
  };
  static constexpr double MAX_RETRY_DELAY_SECONDS = 3600;

  void AddMeshBuilders();
  void BeginModelsLoad(const Request& request, std::function<void()> onComplete);
  Routine RunLoad(RequestPtr request, std::function<void()> onComplete);
  Routine LoadBimSources(RequestPtr request);
  Routine LoadBimSourceNodes(RequestPtr request, BimSourceViewModel source, BimDataProgressTrackerPtr progressTracker);
  Routine LoadBimNodeData(RequestPtr request, BimNodePtr node, BimSourceProgressTrackerPtr sourceTracker,
                          std::stop_token stop);
  void ConvertNode(const BimNodePtr& node, const NodeResources& resources, const std::stop_token& stop);
  void LogFailure(const std::string& message, const std::exception_ptr& cause);
  void HandleListLoadFailure(const std::string& listKey, const std::string& message);
  void RemoveFailedNode(const std::string& nodeId, std::exception_ptr failure);
  void HandleUnreadableNode(const std::string& nodeId, std::exception_ptr failure);
  // True if the node was downloaded at least twice, but could not be read, and the next retry is not due yet.
  bool IsNodeUnreadable(const std::string& nodeId) const;
  void WarnOfMissingModels();
  void ScheduleRetry();
  Routine RetryLoadAfter(RetryPause* delay);
  void RemoveNode(const std::string& nodeId, bool hasFailed);
  void RemoveOlderNodeVersions(const BimNodeViewModel& node, const std::vector<BimNodeViewModel>& currentNodes);
  void ActiveSceneLayersChanged(LayersGroup group, const SceneLayersOptions& options,
                                const std::vector<Guid>& addedLayers, const std::vector<Guid>& removedLayers);
  void RemoveFarModels();
  bool IsLayerActive(const Guid& layer) const;

  std::unique_ptr<BimApiClient> _apiClient;
  std::shared_ptr<BimModelsMaterialsManager> _materialsManager;
  const std::shared_ptr<ModelTextures> _textures = std::make_shared<ModelTextures>();
  std::map<BimNodeType, std::shared_ptr<BaseBinConverter>> _nodeBinConverters;
  std::shared_ptr<MessageHub> _messengerHub;
  Ref<ISceneManager> _sceneManager;
  Ref<ISceneLayersManager> _sceneLayersManager;
  Ref<IUserLocationManager> _userLocationManager;
  Ref<IBimLoadProgressManager> _progressDisplay;  // null if the scene has no such component
  std::vector<BimSourceViewModel> _cachedBimSources;
  std::map<std::string, Node> _nodes;                  // by composite id
  std::map<std::string, MissingModel> _missingModels;  // by composite id of the node, or by slug of the source
  std::stop_source _loadStopSource;                    // stops all loads of the current scene
  bool _hasStartedLoad = false;
  RetryPause _retryDelay;  // after failed requests and downloads
  RoutineHandle _retryRoutine;
  LogPtr _log;
  FailureLogThrottle _failureLogThrottle;
};

}  // namespace plom
