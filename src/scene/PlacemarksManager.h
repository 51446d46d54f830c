// Every placemark that stands in the scene. Builds them a few a frame, finds, replaces and removes them.
#pragma once

#include <map>
#include <set>
#include <span>

#include "ILoaderController.h"
#include "IPlacemarkSelector.h"
#include "ISceneManager.h"
#include "IUserLocationManager.h"
#include "PlacemarkLoader.h"
#include "PlacemarksLoadingManager.h"

namespace plom {

class PlacemarksManager : public Component {
 public:
  using PlacemarkRefs = std::vector<PlacemarkRefPtr>;

  Ref<ILoaderController> Loader;  // shown while layers change; may be none

  void OnFirstFrame() override;

  // Builds the layers' placemarks around the centre; the origin is the scene's. A scene that is cleaned meanwhile gets
  // none.
  Routine RenderPlacemarks(std::string companySlug, std::string teamSlug, GeoCoordinate loadCenter,
                           GeoCoordinate originLocation, std::vector<Guid> activeSceneLayers);
  // Takes the place of all parts of the same record. None when it cannot be built.
  PlacemarkRefPtr AddPlacemark(const PlacemarkPtr& placemark, const GeoCoordinate& startLocation);
  // With all parts of its record.
  void DeletePlacemark(const PlacemarkRef& placemark);
  // Just these.
  void DeletePlacemarks(std::span<const PlacemarkRefPtr> placemarks);
  void DestroyAllPlacemarks();

  bool NeedLoad(const GeoCoordinate& location) const { return _placemarksLoadingManager->NeedLoad(location); }
  int GetPlacemarksLoadingRadius() const { return _placemarksLoadingManager->GetRequestRadiusMeters(); }

  // Follows the choice of layers; updated, it first brings the scene in line with it.
  void StartSceneLayersHandlers(bool updateLayersState);
  void StopSceneLayersHandlers();

  // An unloaded layer is an std::invalid_argument; an unknown placemark a warning and none.
  PlacemarkRefPtr FindPlacemarkRef(const Guid& sceneLayerId, const Guid& dataSourceId,
                                   const std::string& placemarkId) const;
  PlacemarkRefPtr FindPlacemarkRef(const Guid& dataSourceId, const std::string& placemarkId) const;
  void SelectPlacemark(const Guid& dataSourceId, const std::string& placemarkId) const;
  PlacemarkRefs GetAllPlacemasks() const;                                // layer by layer
  TexturePtr GetPlacemarkGisSymbol(const std::string& gisSymbol) const;  // or none

 private:
  struct Layer {
    Guid Id;
    PlacemarkRefs Placemarks;
  };

  Routine LoadPlacemarks(std::vector<PlacemarkPtr> placemarks, GeoCoordinate location, int renderNumber);
  bool IsUpToDate(const PlacemarkBaseDataViewModel& placemark, int renderNumber) const;
  PlacemarkRefPtr LoadPlacemark(const PlacemarkPtr& placemark, const GeoCoordinate& startLocation);
  PlacemarkRefPtr LoadPlacemarkWithLoader(PlacemarkLoader& loader, const PlacemarkPtr& placemark,
                                          const GeoCoordinate& startLocation);
  SceneObject& ParentOf(const PlacemarkBaseDataViewModel& placemark, const SceneObject& container,
                        SceneObject& root) const;
  void Register(const PlacemarkRefPtr& placemark);
  void RemoveAllParts(const PlacemarkBaseDataViewModel& placemark);
  void ActiveSceneLayersChanged(LayersGroup group, const SceneLayersOptions& options, const std::vector<Guid>& added,
                                const std::vector<Guid>& removed);
  const Layer* FindLayer(const Guid& id) const;
  PlacemarkRefPtr FindAmong(const PlacemarkRefs& placemarks, const Guid& dataSourceId,
                            const std::string& placemarkId) const;

  std::map<ObjectType, std::unique_ptr<PlacemarkLoader>> _loaders;
  std::set<std::string> _kindsLeftOut;  // told once
  std::unique_ptr<PlacemarksLoadingManager> _placemarksLoadingManager;
  Ref<ISceneManager> _sceneManager;
  Ref<ISceneLayersManager> _sceneLayersManager;
  Ref<IUserLocationManager> _userLocationManager;
  Ref<IPlacemarkSelector> _placemarkSelector;
  std::vector<Layer> _loadedPlacemarks;
  // Renders may run side by side. They are numbered as they begin.
  int _renderNumber = 0;
  int _cleanedRenders = 0;                       // up to this one they end, as the scene was cleaned
  std::unordered_map<Guid, int> _newestRenders;  // of each layer that is shown
  // Of placemarks that were replaced or removed by themselves: the last render that knows them as they were.
  std::unordered_map<std::string, int> _changes;
  LogPtr _log;
};

}  // namespace plom
