// Draws the organisation's placemarks on the map: symbols, bands and areas, tile by tile, for the layers that are
// chosen. A tap on a symbol or a band selects it; a selected symbol stays in sight whatever becomes of its tile.
#pragma once

#include "IMapPlacemarksProvider.h"
#include "LogManager.h"
#include "MapPlacemarks.h"
#include "Moment.h"
#include "PlacemarkController.h"

namespace plom {

class MapPlacemarkProvider : public Component, public IMapPlacemarksProvider {
 public:
  MapPlacemarkProvider();

  Ref<SceneObject> PointPlacemarkContainer, LinePlacemarksContainer, AreaPlacemarksContainer;
  Ref<SceneObject> SelectionContainer;  // above them
  Ref<plom::RectTransformer> RectTransformer;
  MapPositionPtr MapPositionController;  // before any tile asks
  Event<SceneObject&> PlacemarkTapped;

  Routine CreatePlacemarks(TileId tileId, SceneLayersOptions sceneLayersOptions) override;
  bool IsOutOfDate(const TileId& tileId) const override;
  bool MayBeIncomplete(const TileId& tileId, const std::vector<Guid>& layers) const override;
  void RemovePlacemarks(const TileId& tileId) override;
  void ShowPlacemarks(const TileId& tileId, bool isShown) override;
  void RemovePlacemark(const Guid& dataSourceId, const std::string& placemarkId) override;
  void ClearPlacemarksSymbols() { _symbols = std::make_shared<MapSymbols>(); }

  // A marker of its own for what is about to be selected, until nothing is. Of a band it is the band itself.
  SceneObject& ShowSelectionMarker(SceneObject& tapped);
  void UpdateSelectionPosition();  // on a map that has begun anew

  void OnEnabled() override;
  void OnDisabled() override;
  void OnPause(bool isPaused) override;

 private:
  using Layers = std::vector<Guid>;
  using Placemarks = std::vector<PlacemarkPtr>;
  struct Known {
    Placemarks Records;
    Moment AskedAt;
  };
  struct Tile {
    std::unordered_multimap<std::string, Ref<PlacemarkController>> Drawn;  // by id; several for one of several parts
    std::unordered_map<Guid, Moment> AskedAt;                              // when for each layer that is drawn
    std::unordered_set<Guid> InPart;                                       // layers whose last answer was not whole
    std::vector<RoutineHandle> Drawing;                                    // beside the tile's own routine
    bool IsShown = true;
  };

  bool IsFresh(const Guid& layer, const Moment& askedAt) const;
  const Known* FindKnown(const TileId& tile, const Guid& layer) const;
  Routine DrawKnown(TileId tileId, Layers layers);
  Routine Read(TileId tileId, Layers layers);
  RoutineOf<TileAnswer> Search(TileId tileId, Layers layers);
  Routine Draw(TileId tileId, Placemarks placemarks, bool areNews);
  Placemarks DrawnOf(const TileId& tile, const Layers& layers) const;
  Placemarks SeenWithout(const TileId& tile, const Layers& layers) const;

  void Load(const TileId& tile, const PlacemarkPtr& placemark, const std::vector<MapLine>& lines, MapSymbols& symbols);
  void AddPoints(const TileId& tile, const PlacemarkPtr& placemark, const MapSymbols& symbols);
  void AddLine(const TileId& tile, const PlacemarkPtr& placemark, const std::vector<MapLine>& lines,
               MapSymbols& symbols);
  void AddAreas(const TileId& tile, const PlacemarkPtr& placemark, MapSymbols& symbols);
  void Register(const TileId& tile, SceneObject& object, const PlacemarkPtr& placemark,
                std::shared_ptr<IHighlighter> highlighter);
  void SelectByTap(SceneObject& touched);
  bool IsMarker(const SceneObject& object) const;
  void TapNearest(const Vector2& pixel) const;
  bool IsDrawn(const TileId& tile, const PlacemarkDataViewModel& placemark) const;
  void FollowMove(const PlacemarkPtr& point);

  bool IsCovered(const PlacemarkController& drawn) const;
  void ShowDrawn(const Tile& tile) const;
  void DropSelection();

  void ShowChosenLayers();
  void InvalidateLayer(const Guid& layer);
  void InvalidateOldTiles();
  template <class Condition>
  void DestroyWhere(Tile& tile, Condition condition);
  static void StopDrawing(Tile& tile);
  void ForgetOtherCompany();

  const LogPtr _log;
  std::unordered_map<TileId, Tile> _tiles;
  std::unordered_map<TileId, std::map<Guid, Known>> _placemarksCache;  // by layer; an empty one has nothing there
  Moment _freshSince;                                                  // what was asked for earlier is out of date
  std::unordered_map<Guid, Moment> _invalidatedAt;                     // the same for single layers
  // Replaced as a whole, never emptied: drawings under way keep the symbols that they began with.
  std::shared_ptr<MapSymbols> _symbols = std::make_shared<MapSymbols>();
  struct {
    Ref<PlacemarkController> Marker;  // or none
    GeoCoordinate Place;
  } _selected;
  std::string _currentCompanyUniqueId;
};

}  // namespace plom
