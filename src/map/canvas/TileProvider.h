// Keeps the map covered with tiles: coarse ones while it moves, sharp ones with placemarks once it rests.
#pragma once

#include <unordered_map>

#include "ApplicationOptions.h"
#include "GeodataApiClient.h"
#include "ILoaderController.h"
#include "MapPositionController.h"
#include "MapTile.h"
#include "Moment.h"
#include "Texture.h"

namespace plom {

// At which scale of the map a zoom level is natural, and how far from it the level stays in use.
struct ZoomStep {
  int ZoomLvl;
  float ScaleLvl;
  float ScaleRadius;
  bool RenderPlacemarks;
};

class TileProvider : public Component {
 public:
  TileProvider();

  float UpdateInterval = 0.33f;     // seconds
  int CleanRadius = 3;              // tiles farther away than so many widths go, unless they are in view
  std::size_t MaxCachedTiles = 12;  // of those nearer so many stay besides the ones in use, the last seen ones
  bool ClearObsoleteZoomLvlPlacemarks = false;
  Ref<SceneObject> TileContainer;    // moves with the map
  Vector2 MenuResolution{400, 800};  // canvas units of the view
  Ref<ILoaderController> Loader;     // may be none
  Ref<plom::RectTransformer> RectTransformer;

  MapTileLoadedEvent TileLoadedEvent;    // a sharp one, whether or not its picture came
  MapTileLoadedEvent TileUnloadedEvent;  // it lost its placemarks, as another zoom level is in use

  // Starts anew around the middle of the view. The map begins with StartProcess.
  void Initialize(MapPositionPtr mapPositionController, std::vector<ZoomStep> zoomSteps, MapProvider mapProvider,
                  std::optional<Guid> customMapProvider, IMapPlacemarksProvider* mapPlacemarkCreator);
  void StartProcess() { _run = true; }
  void StopProcess() { _run = false; }
  std::vector<Ref<MapTile>> GetLoadedTiles() const;  // the sharp ones of the level in use
  int CurrentZoom() const { return _currentZoom; }
  bool MayLackPlacemarks() const;  // somewhere in view

  void OnEnabled() override { _isNewlyOpened = true; }
  void OnEveryFrame() override;
  void OnDisabled() override;

 private:
  enum class Quality { Coarse, Sharp };
  struct Tile {
    Ref<MapTile> Object;
    bool HasPicture = false;
    Moment LastSeen;
  };
  using Tiles = std::unordered_map<TileId, Tile>;

  void Update();
  void ChooseZoom();
  const ZoomStep* StepOf(int zoom) const;
  float Scale() const { return RectTransformer->ScalingTransform->LocalScale().x; }
  std::vector<TileId> TilesInView(const Vector2& halfSize, int zoom) const;
  std::pair<Vector2, Vector2> ScreenAxes() const;
  Vector2d MiddleOfView() const;
  bool IsInView(const Vector2& halfSize, const TileId& tile) const;
  Tiles& SetOf(Quality quality) { return quality == Quality::Coarse ? _tilesLq : _tilesHq; }
  void AddTile(const TileId& id, Quality quality, bool loadPlacemarks);
  void CreateTile(const TileId& id, Quality quality, bool loadPlacemarks);
  Routine LoadPicture(TileId id, Quality quality);
  SceneObject& GetTileContainer(const std::string& containerName);
  void Cleanup();
  void CleanUp(Quality quality, const GeoCoordinate& middle);
  void RemoveSpareTiles();
  void StopAskingElsewhere();
  bool IsViewComplete() const;
  std::vector<TileId> WithoutPlacemarks() const;
  void ShowPlacemarksOnce();
  bool IsInUse(const TileId& id, Quality quality) const;

  const LogPtr _log;
  const GeodataApiClient _geodataApiClient;
  MapPositionPtr _mapPositionController;
  Ref<IMapPlacemarksProvider> _mapPlacemarkCreator;
  std::vector<ZoomStep> _zoomSteps;
  bool _run = false;
  bool _isNewlyOpened = false;
  float _elapsedTime = 0;
  TileId _initialTileId;
  int _currentZoom = 0;
  Vector2 _localMapPosition{0};  // at the last coarse pass
  Tiles _tilesHq, _tilesLq;
  std::unordered_map<TileId, Ref<MapTile>> _loadingTiles;
  MapProvider _mapProvider = MapProvider::ArcGis;
  std::optional<Guid> _customMapProvider;
};

// A square that waits for its picture; meanwhile coarser ones show through.
void BuildMapTile(SceneObject& root);

}  // namespace plom
