// Loads the models of buildings round the user and keeps those of the chosen layers in sight. A node is fetched once,
// however many loads ask for it.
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
  static constexpr int LOADING_RADIUS_IN_METERS = 120;  // of all other sources
  static constexpr float KEEPING_RADIUS_IN_METERS = 300;

  void OnCreated() override;
  void OnFirstFrame() override;
  void OnEveryFrame() override { _pictures->Update(); }

  // Calls back when all of them stand, have failed or were cancelled. The user is told once of each that is missing,
  // and it is asked for again. Buildings that he has left far behind go, and come back as any other.
  void LoadModelsAsync(const std::string& companySlug, const std::string& teamSlug, const GeoCoordinate& loadCenter,
                       const std::vector<Guid>& activeSceneLayers, std::function<void()> onCompleteCallback = {});
  // The same within a box, given by its south-west and north-east corners.
  void LoadModelsAsync(const std::string& companySlug, const std::string& teamSlug, const GeoCoordinate& minPoint,
                       const GeoCoordinate& maxPoint, const std::vector<Guid>& activeSceneLayers,
                       std::function<void()> onCompleteCallback = {});
  // What is on its way will not come.
  void ClearAllModels();

  // Follows the choice of layers, from the first load on, until told to stop.
  void StartSceneLayersHandlers(bool updateLayersState);
  void StopSceneLayerHandlers();
  void ChangeSurfaceShadingType(SurfaceShadingType newShadingType);

 private:
  struct Request {
    std::string CompanySlug, TeamSlug;
    GeoCoordinate LoadCenter;
    std::vector<Guid> Layers;
    std::stop_token Stop;
    std::optional<GeoBoundingBox> Box = {};  // in place of a radius round the centre

    std::string Description() const;
  };
  using RequestPtr = std::shared_ptr<const Request>;

  // A node that stands or is on its way.
  struct Node {
    RequestPtr Load;
    Guid Layer;
    std::stop_source Stop = {};
    std::optional<int> RemainingChunks = {};  // none: it is being fetched; 0: it is whole
    Ref<SceneObject> Container = {};          // from its first mesh on
  };

  // A model that is missing, a part of it, or all that a source has.
  struct Missing {
    bool IsTold = false;
    int UnreadableAnswers = 0;
    RetryPause Pause{RetryPause::FIRST_SECONDS, LONGEST_PAUSE_SECONDS};  // of what cannot be read
    RoutineHandle AskingAgain = {};
  };
  static constexpr double LONGEST_PAUSE_SECONDS = 3600;

  void AddMeshBuilders();
  void BeginLoad(const Request& request, std::function<void()> onComplete);
  Routine Load(RequestPtr request, std::function<void()> onComplete);
  Routine LoadBimSources(RequestPtr request);
  Routine LoadBimSourceNodes(RequestPtr request, BimSourceViewModel source, BimDataProgressTrackerPtr tracker);
  Routine LoadBimNodeData(RequestPtr request, BimNodePtr node, BimSourceProgressTrackerPtr tracker,
                          std::stop_token stop);
  void ConvertNode(const BimNodePtr& node, const NodeResources& resources, const std::stop_token& stop);
  void TellFailure(const std::string& message, const std::exception_ptr& cause);
  void FailSearch(const std::string& searched, const std::string& message);
  void FailNode(const std::string& id, std::exception_ptr failure);
  void FailUnreadableNode(const std::string& id, std::exception_ptr failure);
  bool IsKnownAsUnreadable(const std::string& id) const;
  void TellWhatIsMissing();
  void AskAgainLater();
  Routine AskAgainAfter(RetryPause* pause);
  void RemoveNode(const std::string& id, bool hasFailed);
  void RemoveOlderVersions(const BimNodeViewModel& node, const std::vector<BimNodeViewModel>& current);
  void ActiveSceneLayersChanged(LayersGroup group, const SceneLayersOptions& options, const std::vector<Guid>& added,
                                const std::vector<Guid>& removed);
  void RemoveFarModels();
  bool IsLayerActive(const Guid& layer) const;

  std::unique_ptr<BimApiClient> _apiClient;
  std::shared_ptr<BimModelsMaterialsManager> _materialsManager;
  const std::shared_ptr<ModelTextures> _pictures = std::make_shared<ModelTextures>();
  std::map<BimNodeType, std::shared_ptr<BaseBinConverter>> _nodeBinConverters;
  std::shared_ptr<MessageHub> _messengerHub;
  Ref<ISceneManager> _sceneManager;
  Ref<ISceneLayersManager> _sceneLayersManager;
  Ref<IUserLocationManager> _userLocationManager;
  Ref<IBimLoadProgressManager> _progressDisplay;  // or none
  std::vector<BimSourceViewModel> _cachedBimSources;
  std::map<std::string, Node> _nodes;  // by composite id
  std::map<std::string, Missing> _missing;
  std::stop_source _loads;  // of the present scene
  bool _hasLoaded = false;
  RetryPause _pause;
  RoutineHandle _askingAgain;
  LogPtr _log;
  FailureLogThrottle _failures;
};

}  // namespace plom
