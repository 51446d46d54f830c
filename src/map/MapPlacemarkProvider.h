// Draws the organisation's placemarks on the map: symbols, bands and areas, tile by tile, for the layers that are
// shown. A tap on a symbol or a band selects it.
#pragma once

#include "IMapPlacemarksProvider.h"
#include "LogManager.h"
#include "MapPlacemarks.h"
#include "PlacemarkController.h"

namespace plom {

class MapPlacemarkProvider : public Component, public IMapPlacemarksProvider {
 public:
  MapPlacemarkProvider();

  Ref<SceneObject> PointPlacemarkContainer, LinePlacemarksContainer, AreaPlacemarksContainer;
  Ref<plom::RectTransformer> RectTransformer;
  MapPositionPtr MapPositionController;  // before any tile asks
  Event<SceneObject&> PlacemarkTapped;

  Routine CreatePlacemarks(TileId tileId, SceneLayersOptions sceneLayersOptions) override;
  void RemovePlacemarks(const TileId& tileId) override;
  void ShowPlacemarks(const TileId& tileId, bool isShown) override;
  void RemovePlacemark(const Guid& dataSourceId, const std::string& placemarkId) override;
  void ClearPlacemarksSymbols() { _symbols = std::make_shared<MapSymbols>(); }

  void OnEnabled() override;
  void OnDisabled() override;

 private:
  using Layers = std::vector<Guid>;
  using Placemarks = std::vector<PlacemarkPtr>;
  struct Tile {
    std::vector<Ref<PlacemarkController>> Drawn;  // several for a placemark of several parts
    std::vector<RoutineHandle> Drawing;           // what a change of layers has started
    bool IsShown = true;
  };

  Routine CreatePlacemarksOf(TileId tileId, Layers layers);
  RoutineOf<PlacemarksSearchResultPtr> Fetch(TileId tileId, Layers layers);
  Placemarks TakeKnown(const TileId& tile, Layers& layers) const;
  void Keep(const TileId& tile, const Layers& layers, const Placemarks& fetched);
  void ForgetLayer(const Guid& layer);
  Placemarks DrawnOf(const TileId& tile, const Layers& layers) const;

  void Load(const TileId& tile, const PlacemarkPtr& placemark, const std::vector<MapLine>& lines, MapSymbols& symbols);
  void AddPoints(const TileId& tile, const PlacemarkPtr& placemark, const MapSymbols& symbols);
  void AddLine(const TileId& tile, const PlacemarkPtr& placemark, const std::vector<MapLine>& lines,
               MapSymbols& symbols);
  void AddAreas(const TileId& tile, const PlacemarkPtr& placemark, MapSymbols& symbols);
  void Register(const TileId& tile, SceneObject& object, const PlacemarkPtr& placemark,
                std::shared_ptr<IHighlighter> highlighter);
  void SelectByTap(SceneObject& touched, SceneObject& selected);
  void TapMarker(const Vector2& pixel) const;
  bool IsDrawn(const TileId& tile, const PlacemarkDataViewModel& placemark) const;

  void SceneLayersChanged(const Layers& added, const Layers& removed);
  Routine CreateSwitchedOn(TileId tileId, Layers layers);
  template <class Condition>
  void DestroyWhere(Tile& tile, Condition condition);
  void ForgetOtherCompany();

  const LogPtr _log;
  std::unordered_map<TileId, Tile> _tiles;
  std::unordered_map<TileId, std::map<Guid, Placemarks>> _placemarksCache;  // by layer; an empty one has nothing there
  int _forgottenLayers = 0;  // how often one was: what was fetched meanwhile is not kept
  // Replaced as a whole, never emptied: drawings under way keep the symbols that they began with.
  std::shared_ptr<MapSymbols> _symbols = std::make_shared<MapSymbols>();
  std::string _currentCompanyUniqueId;
};

}  // namespace plom
