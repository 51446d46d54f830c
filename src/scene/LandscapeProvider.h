// Loads the terrain round the user as tiles, and provides them as one surface. More tiles are loaded as the user walks
// on.
#pragma once

#include <set>

#include "ApplicationOptions.h"
#include "Component.h"
#include "FailureLogThrottle.h"
#include "ForegroundTimeout.h"
#include "ILandscapeApiFacade.h"
#include "ILog.h"
#include "IUserLocationManager.h"
#include "Surface.h"
#include "TileId.h"

namespace plom {

class LandscapeProvider : public Component, public ISurface {
 public:
  static constexpr int ZOOM_LEVEL = 17;
  static constexpr int LOAD_RADIUS = 1;  // number of tiles on each side of the user's tile

  // The terrain becomes a child of root. ellipsoidRoot is where the ellipsoid touches the scene's horizontal plane.
  // Farther away, the Earth's curvature lowers the terrain.
  void Initialize(std::shared_ptr<const ILandscapeApiFacade> facade, IUserLocationManager& userLocationManager,
                  SceneObject& root, SceneObject& ellipsoidRoot);

  // Replaces the terrain. The ground at the start location is placed at the user's height below the root. Yields true
  // if there is terrain at this location. If a request fails or takes too long, a cached tile of the same source is
  // used, if there is one.
  RoutineOf<bool> InitialLoad(std::string companySlug, GeoCoordinate initialLocation,
                              std::shared_ptr<const ForegroundTimeout> timeout);
  // Requests missing tiles if the user has entered another tile. Requests failed tiles again after a pause.
  void CheckLoadNeeded();
  // False while tiles round the user still have to be loaded.
  bool IsTerrainComplete() const { return _pendingTiles.empty() && GetTilesInRadius().empty(); }
  Event<> TilesAdded;  // not raised during InitialLoad()

  // Returns the height of the loaded terrain in metres above the ellipsoid, or nullopt where no tile is loaded.
  std::optional<float> GetEllipsoidalHeight(const GeoCoordinate& coordinate) const;
  // Like GetEllipsoidalHeight(), but from the cache, which also has tiles of other sources. Their heights may differ by
  // decimetres, so use this function only if no other height is known.
  std::optional<float> GetCachedEllipsoidalHeight(const GeoCoordinate& coordinate) const;
  // Returns the height of the true ground in metres above the ground at the start location, or nullopt where no tile is
  // loaded. Drawing the ground flat does not change this height.
  std::optional<float> FindReliefHeight(const Vector3& worldPoint) const;
  bool HasTerrain() const { return !_loadedTiles.empty(); }
  // Returns the y of the flat ground in the world. The flat ground is used while no relief is shown, and where no tile
  // is loaded.
  float FlatGroundHeight() const;

  const SurfaceMaterials& TileMaterials() const { return _surfaceMaterials; }

  // The source of the terrain. Reload the scene after a change.
  ElevationProviderViewModel ElevationProvider{};
  std::optional<Guid> CustomElevationProvider;

  void ElevateMesh() override;
  void FlattenMesh() override;
  std::optional<Vector3> FindSurfacePoint(const Vector3& worldPoint) const override;
  Vector3 GetSurfacePoint(const Vector3& worldPoint) const override {
    return FindSurfacePoint(worldPoint).value_or(Vector3(worldPoint.x, FlatGroundHeight(), worldPoint.z));
  }
  void ChangeSurfaceGridMode(SurfaceGridMode mode) override;
  bool RaycastToHighPoly(const Ray& ray, float maximumMetres, Vector3& hit) const override;
  bool RaycastToLowPoly(const Ray& ray, float maximumMetres, RayHit& hit) const override;

 private:
  using EllipsoidDataPtr = std::shared_ptr<const EllipsoidData>;
  struct Tile {
    TileId Id;
    EllipsoidDataPtr Data;
    Ref<Surface> TileSurface;
  };

  void Reset();
  // Returns the tiles round the user that must be requested, the nearest first. If the tile at the start location is
  // still missing after the initial load, returns at most this tile, because all heights are relative to it.
  std::vector<TileId> GetTilesInRadius() const;
  Routine LoadTiles(std::vector<TileId> tiles, std::shared_ptr<const ForegroundTimeout> timeout);
  // Requests a tile and adds it to the terrain. If the request fails or takes too long, adds the cached tile, if any.
  Routine LoadLandscape(TileId tile, std::shared_ptr<const ForegroundTimeout> timeout);
  RoutineOf<EllipsoidDataPtr> RequestTile(TileId tile);
  std::string CacheKeyOf(const TileId& tile) const;  // contains the company, the terrain's source and the tile
  void AddTile(const TileId& tile, EllipsoidDataPtr data);
  // Returns the tile with the nearest centre: no other tile can contain the point. Returns null without terrain.
  const Surface* FindNearestSurface(const Vector3& worldPoint) const;
  const Tile* FindTile(const TileId& tile) const;
  static ILog& Log();

  std::shared_ptr<const ILandscapeApiFacade> _landscapeApiFacade;
  Ref<IUserLocationManager> _userLocationManager;
  Ref<SceneObject> _root, _ellipsoidRoot, _surfaceContainer;
  SurfaceMaterials _surfaceMaterials;
  std::vector<Tile> _loadedTiles;                                      // in the order of loading
  std::vector<std::pair<std::string, EllipsoidDataPtr>> _cachedTiles;  // by CacheKeyOf(), the newest last
  std::set<std::string> _pendingTiles;                                 // tiles that are being loaded
  std::set<std::string> _emptyTiles;                                   // tiles for which the service has no heights
  double _lastTileRequestAt = 0;                                       // monotonic seconds
  int _loadNumber = 0;               // incremented by Reset(), so that tiles of earlier loads are not added
  TileId _currentTile, _originTile;  // tiles of the user's location and of _initialLocation
  GeoCoordinate _initialLocation;
  float _initialEllipsoidalHeight = 0;  // of the ground at _initialLocation; all tiles are placed relative to it
  bool _isInitialLoadDone = false;
  bool _isElevated = false;  // true while the relief is shown
  SurfaceGridMode _surfaceGridMode = SurfaceGridMode::None;
  std::string _companySlug;
  FailureLogThrottle _logThrottle;
};

}  // namespace plom
