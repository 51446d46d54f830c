// One square tile of the map, with its picture and the organisation's placemarks.
#pragma once

#include "Component.h"
#include "Event.h"
#include "ILog.h"
#include "IMapPlacemarksProvider.h"
#include "RetryPause.h"
#include "Vector2d.h"

namespace plom {

class MapTile : public Component {
 public:
  static constexpr int PROJECTION_SIZE = 1024;                        // width and height in virtual pixels
  static constexpr double WORLD_SIZE_RESOLUTION = 39135.75848201024;  // metres per virtual pixel at zoom 0

  MapTile();

  // Returns the tile's area in web-Mercator metres.
  static PlaneBounds GetMercatorBounds(const TileId& id);
  static double GetResolutionFromZoom(int zoom);  // metres per virtual pixel
  // Converts a position from virtual pixels, counted from the world's north-west corner, to web-Mercator metres.
  static Vector2d VirtualToRealSize(const Vector2d& virtualSize, int zoom);
  static double TileWidthAtZoom(int zoom) { return PROJECTION_SIZE * GetResolutionFromZoom(zoom); }

  // The map's origin is the centre of centerTileId. If mapPlacemarksProvider is null, this MapTile has no placemarks.
  void Initialize(const plom::TileId& tileId, const plom::TileId& centerTileId,
                  IMapPlacemarksProvider* mapPlacemarksProvider);
  const plom::TileId& TileId() const { return _tileId; }
  const PlaneBounds& MercatorBounds() const { return _mercatorBounds; }

  // Loads placemarks that are missing or out of date. Does nothing while this tile is loading, while too many other
  // tiles are, or during the pause after a failure or an incomplete response.
  void LoadPlacemarks();
  void StopPlacemarkRequests();  // call it for a tile out of view; placemarks that were received are still drawn
  bool ArePlacemarksOutOfDate() const {
    return _mapPlacemarksProvider && _mapPlacemarksProvider->IsTileOutOfDate(_tileId);
  }
  void ClearPlacemarks();
  bool PlacemarkLoaded() const { return _arePlacemarksLoaded; }

  // TileProvider calls OnPictureFailed() when the download of the tile's picture has failed, and retries when
  // CanRequestPicture() returns true.
  void OnPictureFailed() { _pictureRetryWait = StartRoutine(_pictureRetryDelay.Wait()); }
  bool CanRequestPicture() const { return !_pictureRetryWait.IsRunning(); }

  void OnDestroyed() override { ClearPlacemarks(); }

 private:
  Routine TryCreatePlacemarks();  // after a failure or an incomplete response, starts the pause before the next try
  void OnActiveLayersChanged(LayersGroup group, const SceneLayersOptions& options, const std::vector<Guid>& added,
                             const std::vector<Guid>& removed);

  const LogPtr _log;
  plom::TileId _tileId;
  PlaneBounds _mercatorBounds;
  Ref<IMapPlacemarksProvider> _mapPlacemarksProvider;
  RoutineHandle _placemarksRoutine, _placemarksRetryWait, _pictureRetryWait;
  RetryPause _placemarksRetryDelay, _pictureRetryDelay;
  bool _hasRequestedPlacemarks = false;  // true after a request since the last ClearPlacemarks()
  bool _arePlacemarksLoaded = false;
};

using MapTileLoadedEvent = Event<MapTile&>;

}  // namespace plom
