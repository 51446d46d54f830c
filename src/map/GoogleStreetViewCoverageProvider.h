// Shows on the map for which streets there are street pictures. Raises an event when the user taps this overlay.
#pragma once

#include <map>
#include <set>

#include "ApiClient.h"
#include "LogManager.h"
#include "MapTile.h"
#include "RectTransform.h"
#include "Texture.h"

namespace plom {

class GoogleStreetViewCoverageProvider : public Subscriber {
 public:
  // The container becomes the parent of the overlay's pictures. It must move with the map's tiles.
  explicit GoogleStreetViewCoverageProvider(SceneObject* container);

  Event<const Vector2& /*pixels*/> StreetViewLocationSelectedEvent;

  void Show() { _container->SetActive(true); }
  void Hide();
  void Clear();  // removes all pictures of the overlay; call it for a new map
  // Show and hide the overlay's picture for a tile. LoadAdditionalData() downloads a missing picture. Both functions
  // throw std::invalid_argument if the tile has been destroyed.
  void LoadAdditionalData(const Ref<MapTile>& mapTile);
  void UnloadAdditionalData(const Ref<MapTile>& mapTile);

 private:
  static Routine Load(GoogleStreetViewCoverageProvider* provider, Ref<MapTile> tile);
  void AddTilePicture(const MapTile& tile, TexturePtr picture);
  void RemoveUnusedPictures();  // removes the pictures of destroyed tiles

  const ApiClient _apiClient;
  const Ref<SceneObject> _container;
  const LogPtr _log;
  const std::shared_ptr<std::set<std::string>> _loadingTiles;  // names of the tiles whose picture is loading
  std::map<std::string, Ref<MapTile>> _requestedTiles;         // by tile name: tiles passed to LoadAdditionalData()
};

}  // namespace plom
