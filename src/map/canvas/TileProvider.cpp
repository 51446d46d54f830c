/*
 * Keeps the view covered with map tiles while the user moves and zooms. After Initialize, an
 * update runs at each interval: it adjusts the zoom level, adds coarse tiles while the view moves
 * or sharp ones once it rests, and then cleans up. A tile stays in _loadingTiles until its picture
 * request ends. It then enters the collection of its quality, even if the picture failed, so that
 * a later update can try again. The tests of what is in view work in Mercator metres along the
 * axes of the rotated screen.
 */
#include "TileProvider.h"

#include "AppSettings.h"
#include "Clock.h"
#include "EngineLog.h"
#include "ExecutionContext.h"
#include "Graphics2d.h"
#include "LogManager.h"
#include "Mercator.h"
#include "Phone.h"
#include "System.h"
#include "TileDataProvider.h"
#include "VectorExtensions.h"

namespace plom {
namespace {

constexpr int COARSE_ZOOM_OFFSET = 2;  // coarse tiles are this many zoom levels below the current level

TileDataType GetCurrentTileDataType(MapProvider provider) {
  switch (provider) {
    case MapProvider::ArcGis: return TileDataType::ArcGisImagery;
    case MapProvider::Bing: return TileDataType::BingImagery;
    case MapProvider::Street: return TileDataType::StreetImagery;
    case MapProvider::Hybrid: return TileDataType::BingHybrid;
  }
  throw std::out_of_range("There is no map provider " + std::to_string(static_cast<int>(provider)) + ".");
}

// Returns X and Y of the tile that contains the given tile at a lower zoom level, or at the same level.
std::pair<int, int> ParentTileAtZoom(const TileId& tile, int zoom) {
  // Each lower level halves the indices, so tile (13, 6) at zoom 5 lies in tile (3, 1) at zoom 3.
  // The requested zoom must not be above the tile's own, because a negative shift is undefined.
  const int zoomDifference = tile.Zoom() - zoom;
  return {tile.X() >> zoomDifference, tile.Y() >> zoomDifference};
}

}  // namespace

void BuildMapTile(SceneObject& root) {
  auto& picture = root.Add<ImageGraphic>();
  // The tile stays invisible until LoadTilePicture has a texture for it and sets the tint to
  // white.
  picture.SetTint(TRANSPARENT);
  picture.IsHittable = false;
  root.Add<MapTile>();
}

TileProvider::TileProvider()
    : _log(LogManager::GetLogger<TileProvider>()),
      _geodataApiClient(AppSettings::Instance().BackendServerUrl, SessionProperties()) {}

void TileProvider::Initialize(MapPositionPtr mapPositionController, std::vector<ZoomStep> zoomSteps,
                              MapProvider mapProvider, std::optional<Guid> customMapProvider,
                              IMapPlacemarksProvider* mapPlacemarkCreator) {
  WriteLog(LogKind::Info, "Tile providedr initialize");
  StopAllRoutines();  // stops the routines of the previous map
  _mapProvider = mapProvider;
  _customMapProvider = customMapProvider;
  // The stopped routines no longer reach their HideLoader call, so the loader is reset here.
  if (Loader) Loader->ResetLoaderAfterTimeout();
  _mapPositionController = std::move(mapPositionController);
  _mapPlacemarkCreator = mapPlacemarkCreator;
  _zoomSteps = std::move(zoomSteps);
  _currentZoom = _mapPositionController->GetCurrentZoomLvl();
  _localMapPosition = Vector2(0);
  // This tile is the origin of the local coordinates. MercatorViewCentre adds the local position
  // to its centre, so it must be set again for each new map.
  _initialTileId = TileId::CoordinateToTileId(_mapPositionController->GetCurrentGeoCoordinates(), _currentZoom);
  _tilesHq.clear();
  _tilesLq.clear();
  _loadingTiles.clear();
  // Going through the containers also reaches tiles that were still loading. The empty containers
  // stay, and GetTileContainer finds them again by name.
  for (const SceneObject* levelContainer : TileContainer->Children())
    for (SceneObject* tile : levelContainer->Children()) Destroy(Ref(tile));
}

// Includes tiles of the current level whose picture failed, because these are entered in the
// collection too.
std::vector<Ref<MapTile>> TileProvider::GetLoadedTiles() const {
  std::vector<Ref<MapTile>> tiles;
  for (const auto& [tileId, tile] : _tilesHq)
    if (tileId.Zoom() == _currentZoom && tile.Object) tiles.push_back(tile.Object);
  return tiles;
}

void TileProvider::OnEveryFrame() {
  if (!_run || !RectTransformer) return;  // RectTransformer is null while the map is being destroyed
  _elapsedTime += static_cast<float>(CurrentClock().FrameDelta());
  if (_elapsedTime < UpdateInterval) return;
  _elapsedTime = 0;
  Update();
}

void TileProvider::Update() {
  UpdateZoomLevel();
  const Vector2 viewCentre = _mapPositionController->GetCurrentLocalCoordinates();
  const Vector2 viewSize = MenuResolution / Scale();
  // The view counts as moving if its centre differs from that of the last update. Coarse tiles
  // then fill the area with few requests, since one of them covers 4 x 4 sharp tiles. Sharp tiles
  // wait for an update that finds the centre unchanged.
  if (viewCentre != _localMapPosition) {
    // TilesInView expects half the size of the area. Passing the full size covers twice the view's
    // width and height, so coarse tiles beyond the edges are requested in advance.
    for (const TileId& tile : TilesInView(viewSize, _currentZoom - COARSE_ZOOM_OFFSET))
      AddTile(tile, Quality::Coarse, false);
    _localMapPosition = viewCentre;
  } else {
    const ZoomStep* zoomStep = FindZoomStep(_currentZoom);
    for (const TileId& tile : TilesInView(viewSize / 2.0f, _currentZoom))
      AddTile(tile, Quality::Sharp, zoomStep && zoomStep->RenderPlacemarks);
  }
  Cleanup();
}

const ZoomStep* TileProvider::FindZoomStep(int zoom) const {
  const auto zoomStep = std::ranges::find(_zoomSteps, zoom, &ZoomStep::ZoomLvl);
  return zoomStep == _zoomSteps.end() ? nullptr : &*zoomStep;
}

// Selects the zoom level for the map's scale. Each call changes the level by at most one.
void TileProvider::UpdateZoomLevel() {
  const ZoomStep* zoomStep = FindZoomStep(_currentZoom);
  if (!zoomStep) return;
  int newZoom = _currentZoom;
  // With a ScaleLvl of 4 and a ScaleRadius of 1, the level is kept at scales from 3 to 5. Below 3
  // it drops by one, and above 5 it rises by one.
  if (zoomStep->ScaleLvl > Scale() + zoomStep->ScaleRadius)
    --newZoom;
  else if (zoomStep->ScaleLvl < Scale() - zoomStep->ScaleRadius)
    ++newZoom;
  // A level without a zoom step of its own is not selected, so the map stays at the last
  // configured level however far the user zooms.
  if (newZoom == _currentZoom || !FindZoomStep(newZoom)) return;
  _currentZoom = newZoom;
  _log->LogInfoFormat("Tile zoom lvl updated. New zoom lvl - \"{0}\".", _currentZoom);
}

// Returns two directions on the map: those that point right and up on the screen.
std::pair<Vector2, Vector2> TileProvider::ScreenAxesOnMap() const {
  // The angle is negated because, seen from the turned map, the screen is turned the opposite way.
  // At a map rotation of 90 degrees, screen right is (0, -1) on the map and screen up is (1, 0).
  const float axesAngle = glm::radians(-RectTransformer->RotationTransform->LocalEuler().z);
  const Vector2 screenRight(std::cos(axesAngle), std::sin(axesAngle));
  return {screenRight, {-screenRight.y, screenRight.x}};
}

// Uses double because Mercator coordinates reach some 20 million metres, where neighbouring float
// values are 2 metres apart. Convert to float only after subtracting two positions.
Vector2d TileProvider::MercatorViewCentre() const {
  return MapTile::GetMercatorBounds(_initialTileId).Center +
         ToVector2d(_mapPositionController->GetCurrentLocalCoordinates());
}

bool TileProvider::IsTileInView(const Vector2& halfViewSize, const TileId& tile) const {
  const auto [screenRight, screenUp] = ScreenAxesOnMap();
  const PlaneBounds tileBounds = MapTile::GetMercatorBounds(tile);
  const Vector2 tileOffsetFromCentre = ToVector2(tileBounds.Center - MercatorViewCentre());
  // This is how far the tile reaches from its centre along a screen axis. A tile 100 wide reaches
  // 50 at no rotation, and 50 * (0.71 + 0.71) = 71 at 45 degrees. One value serves both axes,
  // because they have the same components in swapped order, apart from the sign.
  const float halfTileExtent =
      static_cast<float>(tileBounds.Size.x / 2) * (std::abs(screenRight.x) + std::abs(screenRight.y));
  return std::abs(glm::dot(tileOffsetFromCentre, screenRight)) <= halfViewSize.x + halfTileExtent &&
         std::abs(glm::dot(tileOffsetFromCentre, screenUp)) <= halfViewSize.y + halfTileExtent;
}

// Returns all tiles that the rotated view touches, the nearest to its centre first.
std::vector<TileId> TileProvider::TilesInView(const Vector2& halfViewSize, int zoom) const {
  const auto [screenRight, screenUp] = ScreenAxesOnMap();
  // Gives the upright box around the rotated view. A view with half sizes 300 and 400, turned by
  // 90 degrees, extends 400 along x and 300 along y.
  const Vector2 halfExtentOnMap = glm::abs(screenRight) * halfViewSize.x + glm::abs(screenUp) * halfViewSize.y;
  const Vector2d viewCentre = MercatorViewCentre();
  const double tileWidth = MapTile::TileWidthAtZoom(zoom);
  const int maxTileIndex = (1 << zoom) - 1;
  const auto tileIndexAt = [&](double metres) {
    // The shift moves the origin from the middle of the world to its edge, so that indices start
    // at 0. The clamp keeps them within the existing tiles, which are 0 to 7 at zoom 3.
    return std::clamp(static_cast<int>(std::floor((metres + EARTH_SHIFT) / tileWidth)), 0, maxTileIndex);
  };
  std::vector<TileId> tiles;
  // Tile rows are counted from the top downwards while y on the map grows upwards, hence the
  // negated centre.
  for (int y = tileIndexAt(-viewCentre.y - double(halfExtentOnMap.y));
       y <= tileIndexAt(-viewCentre.y + double(halfExtentOnMap.y)); ++y)
    for (int x = tileIndexAt(viewCentre.x - double(halfExtentOnMap.x));
         x <= tileIndexAt(viewCentre.x + double(halfExtentOnMap.x)); ++x)
      if (const TileId tile(x, y, zoom); IsTileInView(halfViewSize, tile)) tiles.push_back(tile);
  // Update adds tiles in this order, so requests for the middle of the view start first.
  std::ranges::stable_sort(tiles, {}, [&](const TileId& tile) {
    return glm::length(ToVector2(MapTile::GetMercatorBounds(tile).Center - viewCentre));
  });
  return tiles;
}

void TileProvider::AddTile(const TileId& tileId, Quality quality, bool loadPlacemarks) {
  // The key holds no quality, so a tile that is loading as coarse also holds back a sharp request
  // for the same id until it has finished. Placemarks are still passed on, because the tile may
  // have been created without them.
  if (const auto loadingTile = _loadingTiles.find(tileId); loadingTile != _loadingTiles.end()) {
    if (loadPlacemarks && loadingTile->second) loadingTile->second->LoadPlacemarks();
    return;
  }
  Tiles& tiles = TilesOfQuality(quality);
  const auto tileEntry = tiles.find(tileId);
  if (tileEntry == tiles.end()) return CreateTile(tileId, quality, loadPlacemarks);
  const Tile& tile = tileEntry->second;
  // The object has been destroyed elsewhere. RemoveFarTiles erases such entries during cleanup,
  // and a later update can then create the tile afresh.
  if (!tile.Object) return;
  if (loadPlacemarks) tile.Object->LoadPlacemarks();
  // An entry without a picture comes from a failed request. The existing object is reused for the
  // next try.
  if (!tile.HasPicture && tile.Object->CanRequestPicture()) {
    _loadingTiles.emplace(tileId, tile.Object);
    StartRoutine(LoadTilePicture(tileId, quality));
  }
}

void TileProvider::CreateTile(const TileId& tileId, Quality quality, bool loadPlacemarks) {
  _log->LogInfoFormat("Adding new tile \"{0}\". Current tiles count - {1}.", tileId, TilesOfQuality(quality).size());
  // Level 12 gives "12" for coarse tiles and "12hq" for sharp ones. As text, "12" sorts before
  // "12hq", and "12hq" before "13", which GetTileContainer uses as the drawing order.
  const std::string containerName = std::to_string(tileId.Zoom()) + (quality == Quality::Coarse ? "" : "hq");
  const auto tileObject = Instantiate(BuildMapTile, "Tile", &GetTileContainer(containerName));
  auto& tile = *tileObject->Get<MapTile>();
  tile.Initialize(tileId, _initialTileId, loadPlacemarks ? _mapPlacemarkCreator.Get() : nullptr);
  // The entry must exist before the routine starts, because LoadTilePicture reads it with at(),
  // which throws if the key is missing.
  _loadingTiles.emplace(tileId, &tile);
  StartRoutine(LoadTilePicture(tileId, quality));
}

// The id is taken by value because it is used again after the wait, when the caller's list of
// tiles is gone.
Routine TileProvider::LoadTilePicture(TileId tileId, Quality quality) {
  if (Loader) Loader->ShowLoader();
  const Ref<MapTile> tile = _loadingTiles.at(tileId);
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const auto pictureRequest =
      AsTask(DownloadTileImage(_geodataApiClient, company->Slug, ToText(tileId), GetCurrentTileDataType(_mapProvider),
                               quality == Quality::Coarse, _customMapProvider));
  co_yield pictureRequest.Run();
  // This and the next step must also run after a failure or when the tile has been destroyed.
  // Otherwise the loader would stay on, and AddTile would take the tile to be loading for good.
  if (Loader) Loader->HideLoader();
  _loadingTiles.erase(tileId);
  if (!tile) co_return;
  const bool isPictureLoaded = !pictureRequest.IsFaulted();
  if (isPictureLoaded) {
    auto& picture = *tile->Object().Get<ImageGraphic>();
    picture.SetTexture(pictureRequest.Result());
    picture.SetTint(WHITE);
  } else {
    _log->LogException(pictureRequest.Exception());
    tile->OnPictureFailed();
  }
  // Must be read before the assignment below adds the entry. A retry finds the entry of the failed
  // attempt, so the event is raised once per entry, at the first attempt, whether or not the
  // picture arrived.
  const bool isNewTile = !TilesOfQuality(quality).contains(tileId);
  TilesOfQuality(quality)[tileId] = {tile, isPictureLoaded};
  if (quality == Quality::Sharp && isNewTile) TileLoadedEvent.Invoke(*tile);
}

// Returns the container of a zoom level. The containers are sorted by name, so that sharper tiles cover coarser ones.
SceneObject& TileProvider::GetTileContainer(const std::string& containerName) {
  if (SceneObject* existingContainer = TileContainer->FindChild(containerName)) return *existingContainer;
  SceneObject& container = *SceneObject::Create(containerName, TileContainer.Get());
  auto levelContainers = TileContainer->Children();
  std::ranges::sort(levelContainers, {}, &SceneObject::Name);
  // Moving each container to the end in turn leaves them all in sorted order.
  for (SceneObject* levelContainer : levelContainers) levelContainer->SetAsLastSibling();
  return container;
}

void TileProvider::Cleanup() {
  const GeoCoordinate viewCentre = _mapPositionController->GetCurrentGeoCoordinates();
  // The two calls of RemoveFarTiles come first because they also erase entries whose object is
  // gone. The steps after them use tile.Object without checking it.
  RemoveFarTiles(Quality::Sharp, viewCentre);
  RemoveFarTiles(Quality::Coarse, viewCentre);
  RemoveUnusedTiles();
  StopRequestsOutOfView();
  HideDuplicatePlacemarks();
  if (!ClearObsoleteZoomLvlPlacemarks) return;
  for (const auto& [tileId, tile] : _tilesHq) {
    if (tileId.Zoom() == _currentZoom || !tile.Object) continue;
    tile.Object->ClearPlacemarks();
    TileUnloadedEvent.Invoke(*tile.Object);
  }
}

void TileProvider::RemoveFarTiles(Quality quality, const GeoCoordinate& viewCentre) {
  std::erase_if(TilesOfQuality(quality), [&](const auto& tileEntry) {
    const auto& [tileId, tile] = tileEntry;
    if (!tile.Object) return true;
    // The distance is counted in tile widths, so coarser tiles are kept further out. With a
    // CleanRadius of 3, a tile 600 wide has a tolerance of 1800.
    const bool isNearView = tileId.Center().Equals(viewCentre, CleanRadius * tile.Object->MercatorBounds().Size.x);
    if (isNearView || IsTileInUse(tileId, quality)) return false;
    Destroy(Ref<SceneObject>(&tile.Object->Object()));
    return true;
  });
}

// Stops the placemark requests of tiles out of view. Visible tiles then load sooner, because only a few tiles are
// requested at a time.
void TileProvider::StopRequestsOutOfView() {
  for (const auto& [tileId, tile] : _tilesHq)
    if (!IsTileInUse(tileId, Quality::Sharp)) tile.Object->StopPlacemarkRequests();
  // The entries do not record their quality. The sharp test fits them all, because Update asks for
  // placemarks only with sharp tiles.
  for (const auto& [tileId, tile] : _loadingTiles)
    if (tile && !IsTileInUse(tileId, Quality::Sharp)) tile->StopPlacemarkRequests();
}

// Destroys unused tiles above the maximum count, because each picture takes some 10 MB. Visible tiles of other zoom
// levels stay until the sharp tiles of the current level are complete.
void TileProvider::RemoveUnusedTiles() {
  struct UnusedTile {
    Moment LastSeenAt;
    Tiles* TileCollection;
    Tiles::iterator TileEntry;
  };
  const Moment now = Moment::Now();
  const bool isViewComplete = IsViewComplete();
  std::vector<UnusedTile> unusedTiles;
  for (const Quality quality : {Quality::Coarse, Quality::Sharp}) {
    Tiles& tiles = TilesOfQuality(quality);
    for (auto tileEntry = tiles.begin(); tileEntry != tiles.end(); ++tileEntry) {
      Tile& tile = tileEntry->second;
      const bool isVisible = IsTileInView(MenuResolution / Scale() / 2.0f, tileEntry->first);
      if (isVisible) tile.LastSeenAt = now;
      if (!IsTileInUse(tileEntry->first, quality) && (isViewComplete || !isVisible))
        unusedTiles.push_back({tile.LastSeenAt, &tiles, tileEntry});
    }
  }
  // Puts the tiles seen most recently first, so that those past the maximum are the ones unseen
  // for longest. With a maximum of 20 and 23 unused tiles, indices 20 to 22 are destroyed.
  std::ranges::stable_sort(unusedTiles, std::greater(), &UnusedTile::LastSeenAt);
  // After the map was opened, destroys old sharp tiles that are not in use, because their data may have changed.
  // Without a network, these tiles stay, because they could not be loaded again.
  const bool mustRemoveOutdatedTiles =
      std::exchange(_wasMapJustOpened, false) && CurrentPhone().System->IsNetworkReachable();
  // The exchange clears the flag even without a network, so outdated tiles are removed in one
  // update at most each time the flag is set.
  for (std::size_t i = 0; i < unusedTiles.size(); ++i) {
    const bool isOutOfDate =
        unusedTiles[i].TileCollection == &_tilesHq && unusedTiles[i].LastSeenAt.IsOlderThan(RELOAD_INTERVAL_SECONDS);
    if (i < MaxUnusedTiles && !(mustRemoveOutdatedTiles && isOutOfDate)) continue;
    Destroy(Ref<SceneObject>(&unusedTiles[i].TileEntry->second.Object->Object()));
    // The object goes first, because the entry holds the reference to it. The other stored
    // iterators must survive this erase, so the collection has to be of a kind that guarantees
    // this, as std::map does.
    unusedTiles[i].TileCollection->erase(unusedTiles[i].TileEntry);
  }
}

// A visible tile whose picture failed keeps the view incomplete, so that tiles of other levels go
// on covering the gap.
bool TileProvider::IsViewComplete() const {
  return FindTilesWithoutPlacemarks().empty() &&
         std::ranges::all_of(TilesInView(MenuResolution / Scale() / 2.0f, _currentZoom), [&](const TileId& tileId) {
           const auto tile = _tilesHq.find(tileId);
           return tile != _tilesHq.end() && tile->second.HasPicture;
         });
}

// Returns the visible tiles of the current zoom level whose placemarks are not loaded.
std::vector<TileId> TileProvider::FindTilesWithoutPlacemarks() const {
  const ZoomStep* zoomStep = FindZoomStep(_currentZoom);
  // An empty result also means that this level shows no placemarks. IsViewComplete then waits for
  // pictures only.
  if (!_mapPlacemarkCreator || !zoomStep || !zoomStep->RenderPlacemarks) return {};
  std::vector<TileId> tiles = TilesInView(MenuResolution / Scale() / 2.0f, _currentZoom);
  std::erase_if(tiles, [&](const TileId& tileId) {
    const auto tile = _tilesHq.find(tileId);
    return tile != _tilesHq.end() && tile->second.Object && tile->second.Object->PlacemarkLoaded();
  });
  return tiles;
}

// Asks the placemark provider about the active layers and ignores the state of the tile objects,
// so it also covers tiles that have not been created yet. One doubtful tile in view is enough.
bool TileProvider::MayViewLackPlacemarks() const {
  const ZoomStep* zoomStep = FindZoomStep(_currentZoom);
  if (!_mapPlacemarkCreator || !zoomStep || !zoomStep->RenderPlacemarks) return false;
  const auto activeLayers =
      SingletonOf<ISceneLayersManager>().GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  return std::ranges::any_of(TilesInView(MenuResolution / Scale() / 2.0f, _currentZoom), [&](const TileId& tileId) {
    return _mapPlacemarkCreator->MayTileLackPlacemarks(tileId, activeLayers);
  });
}

// Shows placemarks of other zoom levels only where those of the current level are not loaded yet. Elsewhere, placemarks
// would be drawn twice, and half-transparent areas would hide more of the map.
void TileProvider::HideDuplicatePlacemarks() {
  if (!_mapPlacemarkCreator) return;
  const std::vector<TileId> tilesWithoutPlacemarks = FindTilesWithoutPlacemarks();
  for (const auto& [tileId, tile] : _tilesHq) {
    const bool arePlacemarksNeeded =
        tileId.Zoom() == _currentZoom ||
        std::ranges::any_of(tilesWithoutPlacemarks, [&tileId = tileId](const TileId& other) {
          // Two tiles overlap if they lie in the same tile at the lower of their two levels. Tile
          // (10, 21) at zoom 15 and tile (5, 10) at zoom 14 both give (5, 10) at zoom 14.
          const int zoom = std::min(tileId.Zoom(), other.Zoom());
          return ParentTileAtZoom(tileId, zoom) == ParentTileAtZoom(other, zoom);
        });
    // Set for each sharp tile in every pass, so hidden placemarks come back when the level changes
    // or the current tiles lack theirs.
    _mapPlacemarkCreator->SetPlacemarksVisible(tileId, arePlacemarksNeeded);
  }
}

// True if the current view needs this tile.
bool TileProvider::IsTileInUse(const TileId& tileId, Quality quality) const {
  const bool isCoarse = quality == Quality::Coarse;
  // At zoom 14, this means coarse tiles of zoom 12 and sharp tiles of zoom 14. The areas must
  // match those in Update, or cleanup could destroy tiles that Update has just requested.
  return tileId.Zoom() == _currentZoom - (isCoarse ? COARSE_ZOOM_OFFSET : 0) &&
         IsTileInView(MenuResolution / Scale() / (isCoarse ? 1.0f : 2.0f), tileId);
}

// Destroys tiles that are still loading, because disabling stops their downloads. Showing the map creates them again.
void TileProvider::OnDisabled() {
  for (const auto& [tileId, tile] : _loadingTiles)
    if (tile) Destroy(Ref<SceneObject>(&tile->Object()));
  // Entries left here would make AddTile wait for routines that no longer run.
  _loadingTiles.clear();
  // Any centre other than zero then counts as a movement in the next update, so coarse tiles are
  // added first.
  _localMapPosition = Vector2(0);
  if (Loader) Loader->ResetLoaderAfterTimeout();
}

}  // namespace plom
