#include "LandscapeProvider.h"

#include "Clock.h"
#include "Constants.h"
#include "CustomRayCast.h"
#include "ErrorReason.h"
#include "GpsUtils.h"
#include "LogManager.h"
#include "RetryPause.h"
#include "SceneLoad.h"
#include "Task.h"

namespace plom {
namespace {

// Returns the horizontal offset from the first location to the second one in metres: x to the east, z to the north.
Vector3 GetSurfaceShiftXz(const GeoCoordinate& from, const GeoCoordinate& to) {
  const Enu offset = GpsUtils::GeodeticToEnu(to.Latitude, to.Longitude, 0, from.Latitude, from.Longitude, 0);
  return Vector3(offset.East, 0, offset.North);
}

// The size of a tile on Earth, where it is not exactly a square. Width is its length from west to east in metres.
// AspectRatio is its length from south to north, divided by the width.
struct TileSize {
  explicit TileSize(const TileId& tile) {
    const GeoCoordinate& centre = tile.Center();
    Width = 2 * GetSurfaceShiftXz(centre, {centre.Latitude, tile.NorthEast().Longitude}).x;
    AspectRatio = (GetSurfaceShiftXz(centre, {tile.NorthEast().Latitude, centre.Longitude}).z -
                   GetSurfaceShiftXz(centre, {tile.SouthWest().Latitude, centre.Longitude}).z) /
                  Width;
  }
  float Width, AspectRatio;
};

// Returns how many tiles the second one is east of the first, by the shorter way round the Earth. Negative to the west.
int TileColumnsBetween(const TileId& from, const TileId& to) {
  const int columnsRoundEarth = 1 << LandscapeProvider::ZOOM_LEVEL, columnsEastward = to.X() - from.X();
  if (std::abs(columnsEastward) <= columnsRoundEarth / 2) return columnsEastward;
  return columnsEastward > 0 ? columnsEastward - columnsRoundEarth : columnsEastward + columnsRoundEarth;
}

float InterpolateHeight(const EllipsoidData& data, const TileId& tile, const GeoCoordinate& coordinate) {
  const auto [width, aspectRatio] = TileSize(tile);
  const float halfWidth = width / 2;
  const Vector3 offsetFromCentre = GetSurfaceShiftXz(tile.Center(), coordinate) / Vector3(1, 1, aspectRatio);
  const Vector3 clampedOffset = glm::clamp(offsetFromCentre, Vector3(-halfWidth), Vector3(halfWidth));
  return CustomRayCast::GetHeightAtPoint(clampedOffset, {-halfWidth, 0, halfWidth}, data.Heights, width, data.Columns);
}

}  // namespace

ILog& LandscapeProvider::Log() {
  static const LogPtr log = LogManager::GetLogger<LandscapeProvider>();
  return *log;
}

void LandscapeProvider::Initialize(std::shared_ptr<const ILandscapeApiFacade> facade,
                                   IUserLocationManager& userLocationManager, SceneObject& root,
                                   SceneObject& ellipsoidRoot) {
  _landscapeApiFacade = std::move(facade);
  _userLocationManager = &userLocationManager;
  _root = &root;
  _ellipsoidRoot = &ellipsoidRoot;
}

void LandscapeProvider::Reset() {
  _isInitialLoadDone = false;
  ++_loadNumber;
  _loadedTiles.clear();
  _pendingTiles.clear();
  _emptyTiles.clear();
  Destroy(_surfaceContainer);
  _surfaceContainer = SceneObject::Create(std::string(Constants::SURFACE_CONTAINER), &*_root);
}

float LandscapeProvider::FlatGroundHeight() const {
  return _surfaceContainer ? _surfaceContainer->Position().y
                           : _root->Position().y - _userLocationManager->GetUserHeight();
}

RoutineOf<bool> LandscapeProvider::InitialLoad(std::string companySlug, GeoCoordinate initialLocation,
                                               std::shared_ptr<const ForegroundTimeout> timeout) {
  Reset();
  _companySlug = std::move(companySlug);
  _initialLocation = initialLocation;
  _originTile = _currentTile = TileId::CoordinateToTileId(initialLocation, ZOOM_LEVEL);
  const float userHeight = _userLocationManager->GetUserHeight();
  _surfaceContainer->SetLocalPosition(GetSurfaceShiftXz(initialLocation, _originTile.Center()) - UP * userHeight);
  const Routine loading = LoadTiles(GetTilesInRadius(), timeout);
  co_yield loading;
  _isInitialLoadDone = true;
  co_yield FindTile(_originTile) != nullptr;
}

void LandscapeProvider::CheckLoadNeeded() {
  if (!_isInitialLoadDone) return;
  // Pause before failed tiles are requested again. It must be over after FIRST_PAUSE_SECONDS, when SceneManager checks
  // for missing data.
  constexpr double RETRY_SECONDS = RetryPause::FIRST_PAUSE_SECONDS - 1;
  const TileId userTile = TileId::CoordinateToTileId(_userLocationManager->GetUserLocation(), ZOOM_LEVEL);
  if (userTile == _currentTile && CurrentClock().MonotonicSeconds() < _lastTileRequestAt + RETRY_SECONDS) return;
  _currentTile = userTile;
  const std::vector<TileId> missingTiles = GetTilesInRadius();
  if (missingTiles.empty()) return;
  StartRoutine(
      LoadTiles(missingTiles, std::make_shared<const ForegroundTimeout>(*this, SECONDS_BEFORE_CACHE_FALLBACK)));
}

std::vector<TileId> LandscapeProvider::GetTilesInRadius() const {
  if (_isInitialLoadDone && !FindTile(_originTile)) {
    const bool needsOriginTile = _pendingTiles.empty() && !_emptyTiles.contains(ToText(_originTile));
    return needsOriginTile ? std::vector{_originTile} : std::vector<TileId>();
  }
  std::vector<TileId> missingTiles;
  for (int x = _currentTile.X() - LOAD_RADIUS; x <= _currentTile.X() + LOAD_RADIUS; ++x)
    for (int y = _currentTile.Y() - LOAD_RADIUS; y <= _currentTile.Y() + LOAD_RADIUS; ++y) {
      const TileId tile(x, y, ZOOM_LEVEL);
      const std::string tileName = ToText(tile);
      if (!FindTile(tile) && !_pendingTiles.contains(tileName) && !_emptyTiles.contains(tileName))
        missingTiles.push_back(tile);
    }
  const auto tileDistance = [&](const TileId& tile) {
    return std::max(std::abs(TileColumnsBetween(_currentTile, tile)), std::abs(tile.Y() - _currentTile.Y()));
  };
  std::stable_sort(missingTiles.begin(), missingTiles.end(),
                   [&](const TileId& a, const TileId& b) { return tileDistance(a) < tileDistance(b); });
  return missingTiles;
}

Routine LandscapeProvider::LoadTiles(std::vector<TileId> tiles, std::shared_ptr<const ForegroundTimeout> timeout) {
  _lastTileRequestAt = CurrentClock().MonotonicSeconds();
  const int loadNumber = _loadNumber;
  const std::size_t tileCountBefore = _loadedTiles.size();
  std::vector<Task<>> tileLoads;
  for (const TileId& tile : tiles) {
    tileLoads.push_back(AsTask(LoadLandscape(tile, timeout)));
    RunCoroutine(tileLoads.back(), *this);
  }
  for (const Task<>& tileLoad : tileLoads) {
    while (!tileLoad.IsCompleted()) co_yield NextFrame{};
    if (tileLoad.IsFaulted()) Log().LogException(tileLoad.Exception());
  }
  if (!_isInitialLoadDone || loadNumber != _loadNumber || _loadedTiles.size() == tileCountBefore) co_return;
  TilesAdded.Invoke();
  const std::vector<TileId> missingTiles = GetTilesInRadius();
  if (tileCountBefore > 0 || missingTiles.empty()) co_return;
  // The tile at the scene's origin was missing until now. All heights are relative to this tile, so the other tiles are
  // loaded only now.
  const Routine loadingOtherTiles = LoadTiles(missingTiles, timeout);
  co_yield loadingOtherTiles;
}

std::string LandscapeProvider::CacheKeyOf(const TileId& tile) const {
  return Format("{0}/{1}/{2}", _companySlug, CustomElevationProvider ? ToText(*CustomElevationProvider) : "", tile);
}

RoutineOf<LandscapeProvider::EllipsoidDataPtr> LandscapeProvider::RequestTile(TileId tile) {
  constexpr std::size_t MAX_CACHED_TILES = 100;  // enough for 2 km of street and for places visited before
  const std::string cacheKey = CacheKeyOf(tile);
  const auto request = AsTask(_landscapeApiFacade->GetTileData(_companySlug, TileDataType::BingElevation,
                                                               CustomElevationProvider, ToText(tile)));
  co_yield request.Run();
  const EllipsoidDataPtr tileData = std::make_shared<const EllipsoidData>(request.Result());
  std::erase_if(_cachedTiles, [&](const auto& cachedTile) { return cachedTile.first == cacheKey; });
  if (_cachedTiles.size() == MAX_CACHED_TILES) _cachedTiles.erase(_cachedTiles.begin());
  _cachedTiles.emplace_back(cacheKey, tileData);
  co_yield EllipsoidDataPtr(tileData);
}

Routine LandscapeProvider::LoadLandscape(TileId tile, std::shared_ptr<const ForegroundTimeout> timeout) {
  const int loadNumber = _loadNumber;
  _pendingTiles.insert(ToText(tile));
  const auto cachedTile =
      std::ranges::find(_cachedTiles, CacheKeyOf(tile), &std::pair<std::string, EllipsoidDataPtr>::first);
  EllipsoidDataPtr tileData = cachedTile == _cachedTiles.end() ? nullptr : cachedTile->second;
  const auto tileRequest = AsTask(RequestTile(tile));
  RunCoroutine(tileRequest, *this);
  while (!tileRequest.IsCompleted() && !(tileData && timeout->IsOver())) co_yield NextFrame{};
  if (tileRequest.IsFaulted()) {
    const std::string failureMessage = MessageOf(tileRequest.Exception());
    if (_logThrottle.ShouldLog(failureMessage))
      Log().LogErrorFormat("Get tile data request failed with message: {0}", failureMessage);
  } else if (tileRequest.IsCompleted()) {
    tileData = tileRequest.Result();
  }
  const bool isOriginTile = tile == _originTile;
  while (loadNumber == _loadNumber && !isOriginTile && _pendingTiles.contains(ToText(_originTile)))
    co_yield NextFrame{};
  if (loadNumber != _loadNumber) co_return;
  _pendingTiles.erase(ToText(tile));
  if (!tileData) co_return;
  // Adds the tile if it has heights and the tile at the scene's origin is loaded, because all heights are relative to
  // that tile.
  if (tileData->Heights.empty())
    _emptyTiles.insert(ToText(tile));
  else if (isOriginTile || FindTile(_originTile))
    AddTile(tile, tileData);
}

void LandscapeProvider::AddTile(const TileId& tile, EllipsoidDataPtr ellipsoidData) {
  const EllipsoidData& heightData = *ellipsoidData;
  constexpr float TILE_OVERLAP = 0.01f;  // metres by which tiles overlap, as rounding could cause gaps
  const auto [width, aspectRatio] = TileSize(tile);
  const float tileWidth = width + TILE_OVERLAP, cellSize = tileWidth / static_cast<float>(heightData.Columns - 1);
  if (tile == _originTile) _initialEllipsoidalHeight = InterpolateHeight(heightData, tile, _initialLocation);
  const auto tileObject = SceneObject::Create(Format("Landscape_{0}", tile), &*_surfaceContainer);
  tileObject->SetLocalPosition(GetSurfaceShiftXz(_initialLocation, tile.Center()) -
                               GetSurfaceShiftXz(_initialLocation, _originTile.Center()));

  // The scene is flat, but the Earth is curved. So each height is reduced by the distance from the scene's horizontal
  // plane down to the ellipsoid. Positions are relative to the tile's north-west corner.
  const Vector3 ellipsoidOrigin =
      tileObject->ToLocal(_ellipsoidRoot->Position()) + Vector3(tileWidth / 2, 0, -tileWidth / 2);
  std::vector<float> sceneHeights;
  sceneHeights.reserve(heightData.Heights.size());
  for (int row = 0; row < heightData.Rows; ++row)
    for (int column = 0; column < heightData.Columns; ++column) {
      const glm::vec2 vertexPosition(cellSize * static_cast<float>(column), -cellSize * static_cast<float>(row));
      const auto curvatureDrop = GeoUtils::CalculateEllipsoidalCurvatureAtTheProjectionOfPoint(
          vertexPosition, {ellipsoidOrigin.x, ellipsoidOrigin.z});
      sceneHeights.push_back(heightData.Heights[sceneHeights.size()] - curvatureDrop.value_or(0) -
                             _initialEllipsoidalHeight);
    }
  tileObject->SetLocalScale({1, 1, aspectRatio});
  auto& tileSurface = tileObject->Add<Surface>();
  tileSurface.Initialize(tileWidth, _surfaceMaterials);
  tileSurface.SetHeights(std::move(sceneHeights), heightData.Columns);
  if (_isElevated) tileSurface.ElevateMesh();
  if (_surfaceGridMode != SurfaceGridMode::None) tileSurface.ChangeSurfaceGridMode(_surfaceGridMode);
  _loadedTiles.push_back({tile, std::move(ellipsoidData), &tileSurface});
}

const LandscapeProvider::Tile* LandscapeProvider::FindTile(const TileId& tile) const {
  const auto foundTile =
      std::find_if(_loadedTiles.begin(), _loadedTiles.end(), [&](const Tile& loaded) { return loaded.Id == tile; });
  return foundTile == _loadedTiles.end() ? nullptr : &*foundTile;
}

std::optional<float> LandscapeProvider::GetEllipsoidalHeight(const GeoCoordinate& coordinate) const {
  const Tile* tile = FindTile(TileId::CoordinateToTileId(coordinate, ZOOM_LEVEL));
  if (!tile) return std::nullopt;
  return InterpolateHeight(*tile->Data, tile->Id, coordinate);
}

std::optional<float> LandscapeProvider::GetCachedEllipsoidalHeight(const GeoCoordinate& coordinate) const {
  const TileId tile = TileId::CoordinateToTileId(coordinate, ZOOM_LEVEL);
  const std::string cacheKeyEnd = "/" + ToText(tile);
  for (auto cachedTile = _cachedTiles.rbegin(); cachedTile != _cachedTiles.rend(); ++cachedTile)
    if (cachedTile->first.ends_with(cacheKeyEnd) && !cachedTile->second->Heights.empty())
      return InterpolateHeight(*cachedTile->second, tile, coordinate);
  return std::nullopt;
}

void LandscapeProvider::ElevateMesh() {
  _isElevated = true;
  for (const Tile& tile : _loadedTiles) tile.TileSurface->ElevateMesh();
}

void LandscapeProvider::FlattenMesh() {
  _isElevated = false;
  for (const Tile& tile : _loadedTiles) tile.TileSurface->FlattenMesh();
}

void LandscapeProvider::ChangeSurfaceGridMode(SurfaceGridMode mode) {
  _surfaceGridMode = mode;
  for (const Tile& tile : _loadedTiles) tile.TileSurface->ChangeSurfaceGridMode(mode);
}

const Surface* LandscapeProvider::FindNearestSurface(const Vector3& worldPoint) const {
  if (_loadedTiles.empty()) return nullptr;
  // The container is never scaled, so the transposed matrix is the inverse rotation.
  const Matrix4& containerToWorld = _surfaceContainer->LocalToWorld();
  const Vector3 localPoint = glm::transpose(glm::mat3(containerToWorld)) * (worldPoint - Vector3(containerToWorld[3]));
  const auto nearestTile = std::ranges::min_element(_loadedTiles, {}, [&](const Tile& tile) {
    const SceneObject& tileObject = tile.TileSurface->Object();
    const Vector3 offsetFromCentre = glm::abs(localPoint - tileObject.LocalPosition()) / tileObject.LocalScale();
    return std::max(offsetFromCentre.x, offsetFromCentre.z);
  });
  return nearestTile->TileSurface.Get();
}

std::optional<Vector3> LandscapeProvider::FindSurfacePoint(const Vector3& worldPoint) const {
  const Surface* surface = FindNearestSurface(worldPoint);
  return surface ? surface->FindSurfacePoint(worldPoint) : std::nullopt;
}

std::optional<float> LandscapeProvider::FindReliefHeight(const Vector3& worldPoint) const {
  const Surface* surface = FindNearestSurface(worldPoint);
  return surface ? surface->FindReliefHeight(worldPoint) : std::nullopt;
}

bool LandscapeProvider::RaycastToHighPoly(const Ray& ray, float maximumMetres, Vector3& hit) const {
  const auto hitPoint = CustomRayCast::FindGround(
      ray, maximumMetres, [&](const Vector3& point) { return point.y - GetSurfacePoint(point).y; });
  hit = hitPoint.value_or(Vector3(0));
  return hitPoint.has_value();
}

bool LandscapeProvider::RaycastToLowPoly(const Ray& ray, float maximumMetres, RayHit& hit) const {
  hit = {};
  return std::any_of(_loadedTiles.begin(), _loadedTiles.end(),
                     [&](const Tile& tile) { return tile.TileSurface->RaycastToLowPoly(ray, maximumMetres, hit); });
}

}  // namespace plom
