// Every placemark that stands in the scene. Builds them a few a frame, finds, replaces and removes them, and asks again
// for what is missing or in doubt.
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
  Ref<ILoaderController> Loader;        // shown while layers change; may be none
  bool HighlightsPlaceholders = false;  // shows in red what could not be built as its record says

  void OnCreated() override;
  void OnFirstFrame() override;

  // A load of all round the place has begun, or round the last centre nearby: layers that are switched on meanwhile are
  // searched there.
  SceneLoad BeginLoad(const std::string& companySlug, const std::string& teamSlug, const GeoCoordinate& location);
  // Builds the layers' placemarks around the load's centre, the nearest first; the origin is the scene's. Those of the
  // same layers go once the new ones stand, but for what stands as its record says. Ends early when the user has gone
  // far enough for the next load: what it has not come to stays as it is until then. A scene that is cleaned meanwhile
  // gets none. Without an answer, or until it comes, what is known is built where nothing stands. Quietly, the user is
  // not told.
  Routine RenderPlacemarks(SceneLoad load, GeoCoordinate originLocation, std::vector<Guid> activeSceneLayers,
                           bool isQuiet = false);
  // Whether that load still waits for an answer while all that is known stands.
  bool IsShownFromCache(const SceneLoad& load) const { return _servedByKnown == load.Number; }
  PlacemarkRefPtr AddPlacemark(const PlacemarkPtr& placemark, const GeoCoordinate& startLocation) override;
  void DeletePlacemark(const PlacemarkRef& placemark) override;
  void ReloadLayer(const Guid& sceneLayer) override;
  // Just these, not all parts of their records.
  void DeletePlacemarks(std::span<const PlacemarkRefPtr> placemarks);
  void DestroyAllPlacemarks();

  // For whoever stands there, or because the last load has ended early.
  bool NeedLoad(const GeoCoordinate& location) const;
  bool IsComplete() const;           // all that was asked for stands
  bool AreHeightsOutOfDate() const;  // by which was judged how deep something lies
  // Whether something of a layer in doubt may lie in sight of the user, and nobody knows it.
  bool MayLackPlacemarksNear(const GeoCoordinate& user) const;
  // Whether something stands in sight of the user by its height above the ellipsoid.
  bool HasAbsoluteHeightNear(const GeoCoordinate& user) const;
  int GetPlacemarksLoadingRadius() const { return _records->GetRequestRadiusMeters(); }

  // Follows the choice of layers; updated, it first brings the scene in line with it.
  void StartSceneLayersHandlers(bool updateLayersState);
  void StopSceneLayersHandlers();

  PlacemarkRefPtr FindPlacemarkRef(const Guid& sceneLayerId, const Guid& dataSourceId,
                                   const std::string& placemarkId) const override;
  PlacemarkRefPtr FindPlacemarkRef(const Guid& dataSourceId, const std::string& placemarkId) const override;
  PlacemarkRefPtr FindPlacemarkRef(const PlacemarkController& thing) const override;
  void SelectPlacemark(const Guid& dataSourceId, const std::string& placemarkId) const override;
  PlacemarkRefs GetAllPlacemasks() const override;
  // What stands for that record, or none.
  Ref<PlacemarkController> FindPlacemark(const Guid& sceneLayerId, const Guid& dataSourceId,
                                         const std::string& placemarkId) const;
  // Of all points: their objects, and their marks on the ground.
  std::vector<Ref<SceneObject>> GetPointPlacemarks() const;
  std::vector<Ref<SceneObject>> GetPointPlacemarksProjections() const;
  TexturePtr GetObjectIcon(ObjectType objectType) const;  // white, to be tinted
  TexturePtr GetPlacemarkGisSymbol(const std::string& gisSymbol) const override;

  // Bring what stands in line with the scene's present choice; what is built later follows it from the start.
  void ApplyProjectionMode();  // a few placemarks a frame
  void ApplyProjectionType();
  void ApplySurfaceShadingType();
  void SetShaderForPlacemarks(RenderMode mode, bool justForUnderground);  // the nearest at once, then some a frame
  void ApplyOutlines();

 private:
  // What stands of a layer.
  struct Layer {
    Guid Id;
    PlacemarkRefs Placemarks;
    int NewestLoad = 0;                       // that brings it, or 0 while it is switched off
    bool IsStale = false;                     // it is not surely known as its sources have it
    bool WasAskedAlone = false;               // since then: a source is away
    bool IsUnbuilt = false;                   // its load has ended before all of it stood
    std::optional<GeoCoordinate> BuiltRound;  // all that is known of it about that place stands
  };

  using Placemarks = std::vector<PlacemarkPtr>;
  // The same by one search for all of the layers.
  Routine Render(SceneLoad load, GeoCoordinate originLocation, std::vector<Guid> layers, bool isQuiet);
  // With an answer, what it leaves out goes.
  Routine Replace(PlacemarkRefs old, Placemarks placemarks, GeoCoordinate location, SceneLoad load, bool isAnswer);
  // Yields those that it has not come to.
  RoutineOf<Placemarks> LoadPlacemarks(Placemarks placemarks, GeoCoordinate location, int loadNumber);
  Routine BuildKnown(SceneLoad load, GeoCoordinate originLocation, std::vector<Guid> layers);
  // What stands of the layers, but for what the user has changed since the load began.
  PlacemarkRefs StandingBefore(int loadNumber, const std::vector<Guid>& layers) const;
  // Round the newest load's centre.
  SceneLoad BeginHere();
  Routine ShowAdded(std::vector<Guid> layers);
  Routine ReadQuietly(std::vector<Guid> layers);
  Routine LogFailureOf(Routine rendering);
  void ReloadStaleLayers();
  Routine AskAgain();  // until all is read
  Routine AskInHalves(std::vector<Guid> layers);
  bool IsStale() const { return std::ranges::any_of(_layers, &Layer::IsStale); }
  Routine ReadUntilSettled(Guid sceneLayer);
  Routine ApplyProjectionModeToAll();
  Routine ApplyRenderModeToAll();
  bool IsHeightOutOfDate(const Layer& layer) const;
  PlacemarkRefs NearestFirst() const;                                      // all that stand
  bool HasLoad() const { return _records->NewestLoad() > _cleanedLoads; }  // since the scene was cleaned
  bool IsNewest(const Guid& layer, int loadNumber) const;
  bool IsUpToDate(const PlacemarkBaseDataViewModel& placemark, int loadNumber) const;
  PlacemarkRefPtr Build(const PlacemarkPtr& record, const GeoCoordinate& origin) const;
  void Register(const PlacemarkRefPtr& placemark);
  void RemoveAllParts(const PlacemarkBaseDataViewModel& placemark);
  void ActiveSceneLayersChanged(LayersGroup group, const SceneLayersOptions& options, const std::vector<Guid>& added,
                                const std::vector<Guid>& removed);
  void Unregister(std::span<const PlacemarkRefPtr> placemarks);  // they stand no longer for those who ask
  void LeaveSlowly(const PlacemarkRefs& placemarks);             // a few bodies a frame, also while the scene is hidden
  void DestroyLeaving();
  void KeepSelection(const PlacemarkRefs& gone) const;
  static void DestroyBodies(std::span<const PlacemarkRefPtr> placemarks);
  const Layer* FindLayer(const Guid& id) const;
  bool IsSwitchedOn(const Guid& id) const;
  Layer& LayerOf(const Guid& id);
  PlacemarkRefPtr FindAmong(const PlacemarkRefs& placemarks, const Guid& dataSourceId,
                            const std::string& placemarkId) const;

  std::unique_ptr<PlacemarksLoadingManager> _records;
  PlacemarkBuilder _builder;
  Ref<ISceneManager> _sceneManager;
  Ref<ISceneLayersManager> _sceneLayersManager;
  Ref<IUserLocationManager> _userLocationManager;
  Ref<PlacemarkSelector> _placemarkSelector;
  std::vector<Layer> _layers;
  PlacemarkRefs _leaving;  // stand no longer, but are still seen
  int _cleanedLoads = 0;   // up to this one they end, as the scene was cleaned
  int _servedByKnown = 0;
  GeoCoordinate _answeredCentre;                      // of the newest answer
  std::unordered_map<Guid, RoutineHandle> _settling;  // layers of which a change may be on record late
  RoutineHandle _applyingMode, _applyingRenderMode, _askingAgain, _askingThoseAway;
  LogPtr _log;
  FailureLogThrottle _failures;
};

}  // namespace plom
