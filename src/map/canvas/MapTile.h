// One square of the map: its picture, and the organisation's placemarks that lie in it.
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
  static constexpr int PROJECTION_SIZE = 1024;                        // virtual pixels a side
  static constexpr double WORLD_SIZE_RESOLUTION = 39135.75848201024;  // metres a virtual pixel at zoom 0

  MapTile();

  // Web-Mercator metres.
  static PlaneBounds GetMercatorBounds(const TileId& id);
  static double GetResolutionFromZoom(int zoom);  // a virtual pixel
  static Vector2d VirtualToRealSize(const Vector2d& virtualSize, int zoom);
  static double WidthAt(int zoom) { return PROJECTION_SIZE * GetResolutionFromZoom(zoom); }

  // The map's middle is that of the centre tile. Without a provider the tile never shows placemarks.
  void Initialize(const plom::TileId& tileId, const plom::TileId& centerTileId,
                  IMapPlacemarksProvider* mapPlacemarksProvider);
  const plom::TileId& TileId() const { return _tileId; }
  const PlaneBounds& MercatorBounds() const { return _mercatorBounds; }

  // Asks for what is missing or out of date; not while it is under way or others are, nor soon after a failure
  // or an answer that is not whole.
  void LoadPlacemarks();
  void StopRequests();  // nobody looks at the tile any more: an answer that has come still counts
  bool IsOutOfDate() const { return _mapPlacemarksProvider && _mapPlacemarksProvider->IsOutOfDate(_tileId); }
  void ClearPlacemarks();
  bool PlacemarkLoaded() const { return _placemarkLoaded; }

  // Whoever fetches the picture tells when that has failed, and asks before he tries again.
  void OnImageFailed() { _waitingForPicture = StartRoutine(_picturePause.Wait()); }
  bool CanRequestImage() const { return !_waitingForPicture.IsRunning(); }

  void OnDestroyed() override { ClearPlacemarks(); }

 private:
  Routine LoadPlacemarksInTurn();
  void EndPauseForAdded(LayersGroup group, const SceneLayersOptions& options, const std::vector<Guid>& added,
                        const std::vector<Guid>& removed);

  const LogPtr _log;
  plom::TileId _tileId;
  PlaneBounds _mercatorBounds;
  Ref<IMapPlacemarksProvider> _mapPlacemarksProvider;
  RoutineHandle _loading, _waitingForPlacemarks, _waitingForPicture;
  RetryPause _placemarksPause, _picturePause;
  bool _hasAsked = false;  // since the last clearing
  bool _placemarkLoaded = false;
};

using MapTileLoadedEvent = Event<MapTile&>;

}  // namespace plom
