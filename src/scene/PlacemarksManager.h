// Manages the placemarks in the scene. Builds some of them in each frame, and finds, replaces and deletes them. Reloads
// layers that are missing or may be out of date.
#pragma once

#include <span>
#include <unordered_set>

#include "FailureLogThrottle.h"
#include "ILoaderController.h"
#include "IPlacemarksManager.h"
#include "ISceneManager.h"
#include "IUserLocationManager.h"
#include "PlacemarkBuilder.h"
#include "PlacemarkSelector.h"
#include "PlacemarksLoadingManager.h"

namespace plom {

class PlacemarksManager : public Component, public IPlacemarksManager {
 public:
  Ref<ILoaderController> Loader;        // overlay that is visible while added layers load; may be null
  bool HighlightsPlaceholders = false;  // placemarks whose loader has failed are red

  void OnCreated() override;
  void OnFirstFrame() override;

  // Starts a load round this location, or round the last centre if that is near enough. Layers that are switched on
  // later use the same centre.
  SceneLoad BeginLoad(const std::string& companySlug, const std::string& teamSlug, const GeoCoordinate& location);
  // Builds the placemarks of these layers round the load's centre, the nearest first. originLocation is the scene's
  // origin.
  // - Placemarks stay if their records have not changed and their heights are correct. The other old ones are removed
  //   after the new ones are built.
  // - If the user walks far enough for the next load, this ends early. Old placemarks stay until then if their new ones
  //   were not built.
  // - If the request fails or takes longer than 5 s, cached records are shown.
  // - If the scene is cleaned, no more placemarks are built.
  // - With isQuiet the user sees no messages about the request.
  Routine RenderPlacemarks(SceneLoad load, GeoCoordinate originLocation, std::vector<Guid> activeSceneLayers,
                           bool isQuiet = false);
  // True if this load has shown cached records, because its request has failed or took too long. Stays true after a
  // late response.
  bool IsShownFromCache(const SceneLoad& load) const { return _loadShownFromCache == load.Number; }
  PlacemarkRefPtr AddPlacemark(const PlacemarkPtr& placemark, const GeoCoordinate& startLocation) override;
  void DeletePlacemark(const PlacemarkRef& placemark) override;
  void ReloadLayer(const Guid& sceneLayer) override;
  // Deletes only these placemarks, not the other parts of their records.
  void DeletePlacemarks(std::span<const PlacemarkRefPtr> placemarks);
  void DestroyAllPlacemarks();

  // True if a user at this location needs a new load, or if the last load has ended early.
  bool NeedLoad(const GeoCoordinate& location) const;
  bool IsComplete() const;  // true if all layers are up to date and completely built
  // True if the ellipsoid's height in the scene has changed since some placemarks were built: their depths are wrong.
  bool AreHeightsOutOfDate() const;
  // True if placemarks near the user may be missing, because a stale layer is not cached there.
  bool MayLackPlacemarksNear(const GeoCoordinate& user) const;
  // True if there is a placemark with an absolute height near the user.
  bool HasAbsoluteHeightNear(const GeoCoordinate& user) const;
  int GetPlacemarksLoadingRadius() const { return _loadingManager->GetRequestRadiusMeters(); }

  // From now on, loads or removes layers when the user switches them on or off. With updateLayersState, this is first
  // done for all earlier changes.
  void StartSceneLayersHandlers(bool updateLayersState);
  void StopSceneLayersHandlers();

  PlacemarkRefPtr FindPlacemarkRef(const Guid& sceneLayerId, const Guid& dataSourceId,
                                   const std::string& placemarkId) const override;
  PlacemarkRefPtr FindPlacemarkRef(const Guid& dataSourceId, const std::string& placemarkId) const override;
  PlacemarkRefPtr FindPlacemarkRef(const PlacemarkController& controller) const override;
  void SelectPlacemark(const Guid& dataSourceId, const std::string& placemarkId) const override;
  PlacemarkRefs GetAllPlacemasks() const override;
  // Returns the placemark's component, or null.
  Ref<PlacemarkController> FindPlacemark(const Guid& sceneLayerId, const Guid& dataSourceId,
                                         const std::string& placemarkId) const;
  // Return the objects of all points, and their marks on the ground.
  std::vector<Ref<SceneObject>> GetPointPlacemarks() const;
  std::vector<Ref<SceneObject>> GetPointPlacemarksProjections() const;
  TexturePtr GetObjectIcon(ObjectType objectType) const;  // white, so that it can have any tint
  TexturePtr GetPlacemarkGisSymbol(const std::string& gisSymbol) const override;

  // Apply the present display settings of the scene to all placemarks. New ones get them when they are built.
  void ApplyProjectionMode();  // changes only some placemarks in each frame, to save time
  void ApplyProjectionType();
  void ApplySurfaceShadingType();
  // Sets the shader of all or only underground placemarks: the nearest at once, the others within some frames.
  void SetShaderForPlacemarks(RenderMode mode, bool justForUnderground);
  void ApplyOutlines();

 private:
  struct Layer {
    Guid Id;
    PlacemarkRefs Placemarks;
    int NewestLoad = 0;                        // number of the newest load of this layer, or 0 while it is switched off
    bool IsStale = false;                      // its cached records may be outdated or incomplete
    bool WasRequestedAlone = false;            // a response for this layer alone was incomplete: its source has failed
    bool IsPartlyBuilt = false;                // its load has ended before all placemarks were built
    std::optional<GeoCoordinate> BuiltCentre;  // centre of the last load that was built
  };

  using Placemarks = std::vector<PlacemarkPtr>;
  // Like RenderPlacemarks(), but requests all layers together.
  Routine LoadLayersTogether(SceneLoad load, GeoCoordinate originLocation, std::vector<Guid> layers, bool isQuiet);
  // Replaces old placemarks by new ones. Old placemarks without a new record are removed if the new records are a
  // response. If the records are from the cache, such placemarks stay, unless their heights are wrong.
  Routine ReplacePlacemarks(PlacemarkRefs old, Placemarks placemarks, GeoCoordinate location, SceneLoad load,
                            bool isResponse);
  // Builds some placemarks in each frame. Yields the remaining records if it ends early.
  RoutineOf<Placemarks> LoadPlacemarks(Placemarks placemarks, GeoCoordinate location, int loadNumber);
  Routine BuildCachedPlacemarks(SceneLoad load, GeoCoordinate originLocation, std::vector<Guid> layers);
  // Returns the placemarks of the layers, except those that the user has changed since the load began.
  PlacemarkRefs PlacemarksUnchangedSince(int loadNumber, const std::vector<Guid>& layers) const;
  // Starts a load round the same centre as the last one.
  SceneLoad BeginLoadAtLastCentre();
  Routine LoadAddedLayers(std::vector<Guid> layers);
  Routine LoadQuietly(std::vector<Guid> layers);
  Routine RunAndLogFailure(Routine rendering);
  void StartRetries();
  Routine RetryStaleLayers();  // runs until no layer is stale
  Routine LoadLayersInHalves(std::vector<Guid> layers);
  bool IsStale() const { return std::ranges::any_of(_layers, &Layer::IsStale); }
  Routine ReloadRepeatedly(Guid sceneLayer);
  Routine ApplyProjectionModeToAll();
  Routine ApplyRenderModeToAll();
  bool IsHeightOutOfDate(const Layer& layer) const;
  PlacemarkRefs PlacemarksByDistance() const;                                        // all of them, the nearest first
  bool HasLoad() const { return _loadingManager->NewestLoad() > _lastCleanedLoad; }  // since the scene was last cleaned
  bool IsNewestLoadOf(const Guid& layer, int loadNumber) const;
  bool IsStillValid(const PlacemarkBaseDataViewModel& placemark, int loadNumber) const;
  PlacemarkRefPtr Build(const PlacemarkPtr& record, const GeoCoordinate& origin) const;
  void Register(const PlacemarkRefPtr& placemark);
  void RemoveAllParts(const PlacemarkBaseDataViewModel& placemark);
  void ActiveSceneLayersChanged(LayersGroup group, const SceneLayersOptions& options, const std::vector<Guid>& added,
                                const std::vector<Guid>& removed);
  void Unregister(std::span<const PlacemarkRefPtr> placemarks);  // removes them from _layers, not from the scene
  // Destroys some of the placemarks' objects in each frame, also while the scene is hidden.
  void DestroyGradually(const PlacemarkRefs& placemarks);
  void DestroyNextRemovedPlacemarks();
  void RestoreSelection(const PlacemarkRefs& removed) const;
  static void DestroyObjects(std::span<const PlacemarkRefPtr> placemarks);
  const Layer* FindLayer(const Guid& id) const;
  bool IsSwitchedOn(const Guid& id) const;
  Layer& GetOrAddLayer(const Guid& id);
  PlacemarkRefPtr FindOrWarn(const PlacemarkRefs& placemarks, const Guid& dataSourceId,
                             const std::string& placemarkId) const;

  std::unique_ptr<PlacemarksLoadingManager> _loadingManager;
  PlacemarkBuilder _placemarkBuilder;
  Ref<ISceneManager> _sceneManager;
  Ref<ISceneLayersManager> _sceneLayersManager;
  Ref<IUserLocationManager> _userLocationManager;
  Ref<PlacemarkSelector> _placemarkSelector;
  std::vector<Layer> _layers;
  PlacemarkRefs _removedPlacemarks;  // their objects must still be destroyed
  int _lastCleanedLoad = 0;          // newest load when the scene was last cleaned: loads up to this one must end
  int _loadShownFromCache = 0;
  GeoCoordinate _lastResponseCentre;
  std::unordered_map<Guid, RoutineHandle> _repeatedReloads;  // by layer, see ReloadLayer()
  RoutineHandle _applyingProjectionMode, _applyingRenderMode, _retryingStaleLayers, _loadingUnavailableLayers;
  LogPtr _log;
  FailureLogThrottle _logThrottle;
};

}  // namespace plom
