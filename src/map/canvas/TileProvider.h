// Covers the visible part of the map with tiles: coarse ones while the map moves, and sharp ones with placemarks when
// it rests.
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

// A zoom level and the map scale for which it is made. Another level is chosen when the map's scale differs from
// ScaleLvl by more than ScaleRadius.
struct ZoomStep {
  int ZoomLvl;
  float ScaleLvl;
  float ScaleRadius;
  bool RenderPlacemarks;
};

class TileProvider : public Component {
 public:
  TileProvider();

  float UpdateInterval = 0.33f;  // seconds
  // In tile widths. Tiles farther than this from the centre of the view are destroyed, unless the view needs them.
  int CleanRadius = 3;
  // Maximum count of tiles that are kept although the view does not need them. The tiles that were seen least recently
  // are destroyed first.
  std::size_t MaxUnusedTiles = 12;
  bool ClearObsoleteZoomLvlPlacemarks = false;  // if true, tiles of other zoom levels lose their placemarks
  Ref<SceneObject> TileContainer;               // moves with the map
  Vector2 MenuResolution{400, 800};             // size of the view in canvas units
  Ref<ILoaderController> Loader;                // may be null
  Ref<plom::RectTransformer> RectTransformer;

  MapTileLoadedEvent TileLoadedEvent;    // a sharp tile has loaded, with or without its picture
  MapTileLoadedEvent TileUnloadedEvent;  // a tile has lost its placemarks, see ClearObsoleteZoomLvlPlacemarks

  // Removes all tiles, and prepares a new map at the centre of the view. StartProcess() starts loading its tiles.
  void Initialize(MapPositionPtr mapPositionController, std::vector<ZoomStep> zoomSteps, MapProvider mapProvider,
                  std::optional<Guid> customMapProvider, IMapPlacemarksProvider* mapPlacemarkCreator);
  void StartProcess() { _run = true; }
  void StopProcess() { _run = false; }
  std::vector<Ref<MapTile>> GetLoadedTiles() const;  // sharp tiles of the current zoom level
  int CurrentZoom() const { return _currentZoom; }
  bool MayViewLackPlacemarks() const;

  void OnEnabled() override { _wasMapJustOpened = true; }
  void OnEveryFrame() override;
  void OnDisabled() override;

 private:
  enum class Quality { Coarse, Sharp };
  struct Tile {
    Ref<MapTile> Object;
    bool HasPicture = false;
    Moment LastSeenAt;
  };
  using Tiles = std::unordered_map<TileId, Tile>;

  void Update();
  void UpdateZoomLevel();
  const ZoomStep* FindZoomStep(int zoom) const;
  float Scale() const { return RectTransformer->ScalingTransform->LocalScale().x; }
  std::vector<TileId> TilesInView(const Vector2& halfViewSize, int zoom) const;
  std::pair<Vector2, Vector2> ScreenAxesOnMap() const;
  Vector2d MercatorViewCentre() const;
  bool IsTileInView(const Vector2& halfViewSize, const TileId& tile) const;
  Tiles& TilesOfQuality(Quality quality) { return quality == Quality::Coarse ? _tilesLq : _tilesHq; }
  void AddTile(const TileId& tileId, Quality quality, bool loadPlacemarks);
  void CreateTile(const TileId& tileId, Quality quality, bool loadPlacemarks);
  Routine LoadTilePicture(TileId tileId, Quality quality);
  SceneObject& GetTileContainer(const std::string& containerName);
  void Cleanup();
  void RemoveFarTiles(Quality quality, const GeoCoordinate& viewCentre);
  void RemoveUnusedTiles();
  void StopRequestsOutOfView();
  bool IsViewComplete() const;
  std::vector<TileId> FindTilesWithoutPlacemarks() const;
  void HideDuplicatePlacemarks();
  bool IsTileInUse(const TileId& tileId, Quality quality) const;

  const LogPtr _log;
  const GeodataApiClient _geodataApiClient;
  MapPositionPtr _mapPositionController;
  Ref<IMapPlacemarksProvider> _mapPlacemarkCreator;
  std::vector<ZoomStep> _zoomSteps;
  bool _run = false;
  bool _wasMapJustOpened = false;
  float _elapsedTime = 0;
  TileId _initialTileId;
  int _currentZoom = 0;
  Vector2 _localMapPosition{0};  // the view's centre at the last update, to detect if the map is moving
  Tiles _tilesHq, _tilesLq;
  std::unordered_map<TileId, Ref<MapTile>> _loadingTiles;
  MapProvider _mapProvider = MapProvider::ArcGis;
  std::optional<Guid> _customMapProvider;
};

// Creates a tile. It is transparent until its picture is loaded, so coarser tiles are visible through it.
void BuildMapTile(SceneObject& root);

}  // namespace plom
