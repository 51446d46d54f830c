// The terrain around the user: nine tiles, more as he walks on, offered as one surface.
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
  static constexpr int LOAD_RADIUS = 1;  // tiles on each side of the user's

  // root: what the terrain lies below; ellipsoidRoot: where the ellipsoid touches the scene's plane.
  void Initialize(std::shared_ptr<const ILandscapeApiFacade> facade, IUserLocationManager& userLocationManager,
                  SceneObject& root, SceneObject& ellipsoidRoot);

  // New terrain about the start location, whose ground comes to lie the user's height below the root. Yields whether
  // that ground came. Tiles that don't come are taken from those that the same source has sent before.
  RoutineOf<bool> InitialLoad(std::string companySlug, GeoCoordinate initialLocation,
                              std::shared_ptr<const ForegroundTimeout> timeout);
  // Asks for missing tiles when the user has come to another one, and from time to time for those that failed.
  void CheckLoadNeeded();
  // Whether none of the tiles about the user is missing.
  bool IsComplete() const { return _pendingTiles.empty() && GetTilesInRadius().empty(); }
  Event<> TilesAdded;  // after the first load

  // Metres above the ellipsoid of the loaded terrain, or none.
  std::optional<float> GetEllipsoidalHeight(const GeoCoordinate& coordinate) const;
  // The same by what any source has sent before: where nobody knows better, decimetres off are little.
  std::optional<float> GetCachedHeight(const GeoCoordinate& coordinate) const;
  // Metres of the true ground above the surface's container, shown or not; none without terrain there.
  std::optional<float> FindRelief(const Vector3& worldPoint) const;
  bool HasTerrain() const { return !_loadedTiles.empty(); }
  float FlatGroundHeight() const;  // of the ground in the world, while it is shown flat or has not come

  const SurfaceMaterials& Materials() const { return _materials; }

  // A change asks for a reload of the scene.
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
  using Heights = std::shared_ptr<const EllipsoidData>;
  struct Tile {
    TileId Id;
    Heights Data;
    Ref<Surface> Landscape;
  };

  void Reset();
  std::vector<TileId> GetTilesInRadius() const;
  Routine LoadTiles(std::vector<TileId> tiles, std::shared_ptr<const ForegroundTimeout> timeout);
  Routine LoadLandscape(TileId tile, std::shared_ptr<const ForegroundTimeout> timeout);
  RoutineOf<Heights> Fetch(TileId tile);
  std::string KeyOf(const TileId& tile) const;  // with the source
  void AddTile(const TileId& tile, Heights sent);
  const Surface* FindNearest(const Vector3& worldPoint) const;  // no other can hold the point
  const Tile* FindTile(const TileId& tile) const;
  static ILog& Log();

  std::shared_ptr<const ILandscapeApiFacade> _facade;
  Ref<IUserLocationManager> _userLocationManager;
  Ref<SceneObject> _root, _ellipsoidRoot, _surfaceContainer;
  SurfaceMaterials _materials;
  std::vector<Tile> _loadedTiles;                           // as they came
  std::vector<std::pair<std::string, Heights>> _sentTiles;  // by their keys, the newest at the end
  std::set<std::string> _pendingTiles;
  std::set<std::string> _emptyTiles;  // whose terrain nobody knows
  double _askedAt = 0;                // monotonic seconds
  int _loadNumber = 0;                // raised with each new terrain: late tiles of an older one are dropped
  TileId _currentTile, _originTile;
  GeoCoordinate _initialLocation;
  float _initialEllipsoidalHeight = 0;  // of the ground there, by its own tile: no other can be placed before it
  bool _isFollowingUser = false;
  bool _isElevated = false;
  SurfaceGridMode _gridMode = SurfaceGridMode::None;
  std::string _companySlug;
  FailureLogThrottle _failures;
};

}  // namespace plom
