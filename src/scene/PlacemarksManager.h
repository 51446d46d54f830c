// Every placemark that stands in the scene. Builds them a few a frame, finds, replaces and removes them. Knows of each
// layer whether all that lies round the user has been read and built, and asks again for what is in doubt.
#pragma once

#include <span>
#include <unordered_set>

#include "ILoaderController.h"
#include "IPlacemarksManager.h"
#include "ISceneManager.h"
#include "IUserLocationManager.h"
#include "PlacemarkBuilder.h"
#include "PlacemarkSelector.h"
#include "PlacemarksLoadingManager.h"
#include "RepeatedFailures.h"

namespace plom {

class PlacemarksManager : public Component, public IPlacemarksManager {
 public:
  Ref<ILoaderController> Loader;  // shown while layers change; may be none
  bool MarksStandIns = false;     // shows in red what could not be built as its record says

  void OnCreated() override;
  void OnFirstFrame() override;

  // A load round the place has begun: layers that are switched on meanwhile are searched there.
  void ExpectLoad(const std::string& companySlug, const std::string& teamSlug, const GeoCoordinate& loadCenter);
  // Builds the layers' placemarks around the centre, the nearest first; the origin is the scene's. Those of the same
  // layers go once the new ones stand, but for what stands as its record says, and for what an answer leaves out that
  // is not whole. Ends early when the user has gone far enough for the next load: what it has not come to stays as it
  // is until then. A scene that is cleaned meanwhile gets none. Quietly, the user is not told.
  Routine RenderPlacemarks(std::string companySlug, std::string teamSlug, GeoCoordinate loadCenter,
                           GeoCoordinate originLocation, std::vector<Guid> activeSceneLayers, bool isQuiet = false);
  PlacemarkRefPtr AddPlacemark(const PlacemarkPtr& placemark, const GeoCoordinate& startLocation) override;
  void DeletePlacemark(const PlacemarkRef& placemark) override;
  void ReadAgain(const Guid& sceneLayer) override;
  // Just these, not all parts of their records.
  void DeletePlacemarks(std::span<const PlacemarkRefPtr> placemarks);
  void DestroyAllPlacemarks();

  // For whoever stands there, or because the last load has ended early.
  bool NeedLoad(const GeoCoordinate& location) const { return HasLeft(location) || !_unbuilt.empty(); }
  bool IsWhole() const { return _unread.empty() && _unbuilt.empty(); }  // all that was asked for stands
  int GetPlacemarksLoadingRadius() const { return _placemarksLoadingManager->GetRequestRadiusMeters(); }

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
  struct Layer {
    Guid Id;
    PlacemarkRefs Placemarks;
  };

  using Placemarks = std::vector<PlacemarkPtr>;
  Routine Replace(PlacemarkRefs old, Placemarks placemarks, GeoCoordinate location, int renderNumber);
  // Yields those that it has not come to.
  RoutineOf<Placemarks> LoadPlacemarks(Placemarks placemarks, GeoCoordinate location, int renderNumber);
  bool HasLeft(const GeoCoordinate& location) const;  // so far that it needs the next load
  // Of the layers that the render was the newest to ask for; a failure has brought nothing.
  void NoteAnswer(const std::vector<Guid>& layers, int renderNumber, bool hasFailed);
  // What stands of layers that were not read whole, and may still be there though the answer leaves it out.
  RoutineOf<Placemarks> FindLeftOut(PlacemarkRefs standing, Placemarks answer, GeoCoordinate loadCenter) const;
  // What stands of the layers, but for what the user has changed since the render began.
  PlacemarkRefs StandingBefore(int renderNumber, const std::vector<Guid>& layers) const;
  Routine RenderHere(std::vector<Guid> layers, bool isQuiet);  // where the newest load has begun
  Routine AskAgain();                                          // until all is read
  Routine ReadUntilSettled(Guid sceneLayer);
  Routine ApplyProjectionModeToAll();
  Routine ApplyRenderModeToAll();
  PlacemarkRefs NearestFirst() const;  // all that stand
  bool IsNewest(const Guid& layer, int renderNumber) const;
  bool IsUpToDate(const PlacemarkBaseDataViewModel& placemark, int renderNumber) const;
  bool HasChangedSince(const PlacemarkBaseDataViewModel& placemark, int renderNumber) const;
  PlacemarkRefPtr Build(const PlacemarkPtr& record, const GeoCoordinate& origin) const;
  void Register(const PlacemarkRefPtr& placemark);
  void RemoveAllParts(const PlacemarkBaseDataViewModel& placemark);
  void Forget(const Guid& sceneLayer);
  void ActiveSceneLayersChanged(LayersGroup group, const SceneLayersOptions& options, const std::vector<Guid>& added,
                                const std::vector<Guid>& removed);
  void Unregister(std::span<const PlacemarkRefPtr> placemarks);  // they stand no longer for those who ask
  void LeaveSlowly(const PlacemarkRefs& placemarks);             // a few bodies a frame, also while the scene is hidden
  void DestroyLeaving();
  void KeepSelection(const PlacemarkRefs& gone) const;
  static void DestroyBodies(std::span<const PlacemarkRefPtr> placemarks);
  const Layer* FindLayer(const Guid& id) const;
  PlacemarkRefPtr FindAmong(const PlacemarkRefs& placemarks, const Guid& dataSourceId,
                            const std::string& placemarkId) const;

  std::unique_ptr<PlacemarksLoadingManager> _placemarksLoadingManager;
  PlacemarkBuilder _builder;
  Ref<ISceneManager> _sceneManager;
  Ref<ISceneLayersManager> _sceneLayersManager;
  Ref<IUserLocationManager> _userLocationManager;
  Ref<PlacemarkSelector> _placemarkSelector;
  std::vector<Layer> _loadedPlacemarks;
  PlacemarkRefs _leaving;  // stand no longer, but are still seen
  // Renders may run side by side. They are numbered as they begin.
  int _renderNumber = 0;
  std::optional<GeoCoordinate> _loadCenter;      // of the newest load that has begun, answered or not
  int _cleanedRenders = 0;                       // up to this one they end, as the scene was cleaned
  std::unordered_map<Guid, int> _newestRenders;  // of each layer that is shown
  // Of placemarks that were replaced or removed by themselves: the last render that knows them as they were.
  std::unordered_map<std::string, int> _changes;
  // Layers in doubt: no answer was whole, or the load has ended before all of them stood.
  std::unordered_set<Guid> _unread, _unbuilt;
  bool _isPartlyAnswered = false;                     // the newest of these had some sources away
  std::unordered_map<Guid, RoutineHandle> _settling;  // layers of which a change may be on record late
  RoutineHandle _applyingMode, _applyingRenderMode, _askingAgain;
  LogPtr _log;
  RepeatedFailures _failures;
};

}  // namespace plom
