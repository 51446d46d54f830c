/*
 * Places a tile on the canvas and controls the loading of its placemarks. LoadPlacemarks() can be
 * called repeatedly, because it starts a routine only if the tile needs data and neither a load
 * nor a pause is running. After a failure or an incomplete result, the routine starts the pause,
 * and a later call of LoadPlacemarks() may try again. ClearPlacemarks() cancels both and lets the
 * tile start afresh.
 */
#include "MapTile.h"

#include "LogManager.h"
#include "Mercator.h"
#include "RectTransform.h"
#include "Scene.h"
#include "Task.h"
#include "VectorExtensions.h"

namespace plom {

MapTile::MapTile() : _log(LogManager::GetLogger<MapTile>()) {}

double MapTile::GetResolutionFromZoom(int zoom) { return WORLD_SIZE_RESOLUTION / std::exp2(zoom); }

Vector2d MapTile::VirtualToRealSize(const Vector2d& virtualSize, int zoom) {
  const double resolution = GetResolutionFromZoom(zoom);
  // Virtual y grows to the south but Mercator y to the north, hence the minus sign. At zoom 0, x =
  // 512 gives 512 * 39135.758 - EARTH_SHIFT, which is about 0, the prime meridian.
  return {resolution * virtualSize.x - EARTH_SHIFT, -(resolution * virtualSize.y - EARTH_SHIFT)};
}

PlaneBounds MapTile::GetMercatorBounds(const plom::TileId& id) {
  const auto cornerAt = [&](int x, int y) {
    return VirtualToRealSize({double(x) * PROJECTION_SIZE, double(y) * PROJECTION_SIZE}, id.Zoom());
  };
  const Vector2d northWest = cornerAt(id.X(), id.Y());
  return {northWest, cornerAt(id.X() + 1, id.Y() + 1) - northWest};
}

void MapTile::Initialize(const plom::TileId& tileId, const plom::TileId& centerTileId,
                         IMapPlacemarksProvider* mapPlacemarksProvider) {
  _tileId = tileId;
  _mapPlacemarksProvider = mapPlacemarksProvider;
  _mercatorBounds = GetMercatorBounds(tileId);
  Object().SetName(ToText(tileId));
  RectOf(Object()).SetSizeDelta(ToVector2(_mercatorBounds.Size));
  Object().SetLocalPosition(Vector3(ToVector2(_mercatorBounds.Center - GetMercatorBounds(centerTileId).Center), 0));
  if (!_mapPlacemarksProvider) return;
  SingletonOf<ISceneLayersManager>().OnActiveSceneLayersChanged.AddListener(this, &MapTile::OnActiveLayersChanged);
  LoadPlacemarks();
}

void MapTile::LoadPlacemarks() {
  if (!_mapPlacemarksProvider || _placemarksRoutine.IsRunning() || _placemarksRetryWait.IsRunning()) return;
  if (_mapPlacemarksProvider->Searches.IsBusy()) return;
  if (_arePlacemarksLoaded && !ArePlacemarksOutOfDate()) return;
  _hasRequestedPlacemarks = true;
  _placemarksRoutine = StartRoutine(TryCreatePlacemarks());
}

Routine MapTile::TryCreatePlacemarks() {
  const SceneLayersOptions sceneLayersOptions = SingletonOf<ISceneLayersManager>().GetSceneLayersOptions();
  const auto placemarkCreation = AsTask(_mapPlacemarksProvider->CreatePlacemarks(_tileId, sceneLayersOptions));
  co_yield placemarkCreation.Run();
  // A failed reload does not clear the flag, because the earlier load did succeed. An incomplete
  // result also counts as loaded, so after the pause LoadPlacemarks() repeats it only if the
  // provider reports the tile as out of date.
  _arePlacemarksLoaded |= !placemarkCreation.IsFaulted();
  if (placemarkCreation.IsFaulted()) {
    _log->LogException(placemarkCreation.Exception());
  } else if (!_mapPlacemarksProvider->MayTileLackPlacemarks(_tileId,
                                                            sceneLayersOptions.ActiveSceneLayers(LayersGroup::All))) {
    _placemarksRetryDelay.Reset();
    co_return;
  }
  _placemarksRetryWait = StartRoutine(_placemarksRetryDelay.Wait());
}

// Ends the pause after a failure if the user activates a layer, so that this layer is loaded at once.
void MapTile::OnActiveLayersChanged(LayersGroup, const SceneLayersOptions&, const std::vector<Guid>& added,
                                    const std::vector<Guid>&) {
  if (added.empty()) return;
  _placemarksRetryWait.Stop();
  _placemarksRetryDelay.Reset();
}

void MapTile::StopPlacemarkRequests() {
  // The routine is stopped only while the tile's search is in progress. If it is already past the
  // search, it may finish.
  if (_mapPlacemarksProvider && _mapPlacemarksProvider->Searches.IsSearchInProgress(_tileId)) _placemarksRoutine.Stop();
}

void MapTile::ClearPlacemarks() {
  if (!_mapPlacemarksProvider || !_hasRequestedPlacemarks) return;
  // Both routines are stopped before the placemarks are removed, so that a running load cannot add
  // new ones afterwards. With the flags reset, a second call, for example from OnDestroyed(), does
  // nothing.
  _hasRequestedPlacemarks = _arePlacemarksLoaded = false;
  _placemarksRoutine.Stop();
  _placemarksRetryWait.Stop();
  _mapPlacemarksProvider->RemovePlacemarks(_tileId);
}

}  // namespace plom
