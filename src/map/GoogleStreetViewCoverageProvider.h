// Shows over the map where pictures of the streets exist. A press there is told.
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
  // The container moves with the map's tiles; it is shown only in the mode.
  explicit GoogleStreetViewCoverageProvider(SceneObject* container);

  Event<const Vector2& /*pixels*/> StreetViewLocationSelectedEvent;

  void Show() { _container->SetActive(true); }
  void Hide();
  void Clear();  // for a new map
  // std::invalid_argument for a tile that is gone.
  void LoadAdditionalData(const Ref<MapTile>& mapTile);
  void UnloadAdditionalData(const Ref<MapTile>& mapTile);

 private:
  static Routine Load(GoogleStreetViewCoverageProvider* provider, Ref<MapTile> tile);
  void AddPicture(const MapTile& tile, TexturePtr picture);
  void RemoveOrphans();  // whose tile has gone

  const ApiClient _apiClient;
  const Ref<SceneObject> _container;
  const LogPtr _log;
  const std::shared_ptr<std::set<std::string>> _loading;  // names of tiles
  std::map<std::string, Ref<MapTile>> _tiles;             // that have been asked for
};

}  // namespace plom
