#include "MapPlacemarkProvider.h"

#include <unordered_set>

#include "AppSettings.h"
#include "CompaniesApiClient.h"
#include "EngineLog.h"
#include "EqualRecords.h"
#include "ExecutionContext.h"
#include "GeoBoundingBox.h"
#include "IPlacemarksManager.h"
#include "MapTile.h"
#include "MobileMapObjectHighlighter.h"
#include "PlacemarkColours.h"
#include "PlacemarkInformationHelper.h"
#include "PlacemarksRequestNotificationsDecorator.h"
#include "Scene.h"

namespace plom {
namespace {

constexpr std::size_t PLACEMARKS_A_FRAME = 3;

// Lines and areas look the same when they are selected.
struct NoHighlighter : IHighlighter {
  Ref<SceneObject> HighlightObject(SceneObject&, Colour, const std::string&) override { return {}; }
  void UndoHighlightObject() override {}
  void HideHighlightObject() override {}
  void ShowHighlightObject() override {}
};

std::string GetUniqueCompanyId() {
  const ExecutionContext& session = ExecutionContext::Instance();
  return Format("{0}|{1}", session.ActiveCompanyId(), session.ActiveCompanyTeamSlug());
}

bool Holds(const std::vector<Guid>& layers, const Guid& layer) {
  return std::ranges::find(layers, layer) != layers.end();
}

bool IsShown(const Guid& layer) {
  return Holds(SingletonOf<ISceneLayersManager>().GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All), layer);
}

// Each one's own, beside the main thread; a shape that cannot be read has none.
std::vector<std::vector<MapLine>> LinesOfAll(const std::vector<PlacemarkPtr>& placemarks, const TileId& tile,
                                             const IMapPositionController& map) {
  std::vector<std::vector<MapLine>> lines(placemarks.size());
  for (std::size_t i = 0; i < placemarks.size(); ++i) {
    try {
      if (!placemarks[i]->IsShapeless() && placemarks[i]->IsLine()) lines[i] = LinesInTile(*placemarks[i], tile, map);
    } catch (const std::exception& error) {
      WriteLog(LogKind::Warning, "A line of the map cannot be drawn: " + std::string(error.what()));
    }
  }
  return lines;
}

std::vector<MapLine> OutlineIn(const GeoBoundingBox& box, GeoBoundingBox::Coordinates ring,
                               const IMapPositionController& map) {
  ring.push_back(ring.front());
  std::vector<MapLine> lines;
  for (const auto& part : box.GetLineSegments(ring))
    for (lines.emplace_back(); const GeoCoordinate& point : part)
      lines.back().push_back(map.GeoToLocalCoordinates(point));
  return lines;
}

// Those of the first that are not among the second as they were.
std::vector<PlacemarkPtr> OutOfDate(const std::vector<PlacemarkPtr>& drawn, const std::vector<PlacemarkPtr>& fetched) {
  const auto equal = FindEqual(drawn, fetched);
  std::vector<PlacemarkPtr> outOfDate;
  for (std::size_t i = 0; i < drawn.size(); ++i)
    if (!equal[i]) outOfDate.push_back(drawn[i]);
  return outOfDate;
}

}  // namespace

MapPlacemarkProvider::MapPlacemarkProvider() : _log(LogManager::GetLogger<MapPlacemarkProvider>()) {}

// ---- when ----

void MapPlacemarkProvider::OnEnabled() {
  if (auto* placemarks = FindComponent<IPlacemarksManager>()) {
    placemarks->LayerChanged.RemoveListeners(this);
    placemarks->LayerChanged.AddListener(this, &MapPlacemarkProvider::ForgetLayer);
  }
  auto& layers = SingletonOf<ISceneLayersManager>();
  layers.OnActiveSceneLayersChanged.AddListener(
      this, [this](LayersGroup, const SceneLayersOptions&, const Layers& added, const Layers& removed) {
        SceneLayersChanged(added, removed);
      });
  ForgetOtherCompany();
  if (_tiles.empty()) return;
  const SceneLayersOptions& options = layers.GetSceneLayersOptions();
  const Layers& shown = options.ActiveSceneLayers(LayersGroup::All);
  Layers hidden = options.SceneLayers(LayersGroup::All);
  std::erase_if(hidden, [&](const Guid& layer) { return Holds(shown, layer); });
  SceneLayersChanged(shown, hidden);
}

void MapPlacemarkProvider::OnDisabled() {
  if (auto* layers = FindComponent<ISceneLayersManager>()) layers->OnActiveSceneLayersChanged.RemoveListeners(this);
}

void MapPlacemarkProvider::ForgetOtherCompany() {
  const std::string company = GetUniqueCompanyId();
  if (std::exchange(_currentCompanyUniqueId, company) == company || _tiles.empty()) return;
  for (auto& [id, tile] : _tiles) DestroyWhere(tile, [](const auto&) { return true; });
  _placemarksCache.clear();
  ClearPlacemarksSymbols();
}

void MapPlacemarkProvider::SceneLayersChanged(const Layers& added, const Layers& removed) {
  for (auto& [id, tile] : _tiles) {
    DestroyWhere(tile, [&](const PlacemarkPtr& placemark) { return Holds(removed, placemark->SceneLayer); });
    std::erase_if(tile.Drawing, [](const RoutineHandle& routine) { return !routine.IsRunning(); });
    if (!added.empty()) tile.Drawing.push_back(StartRoutine(CreateSwitchedOn(id, added)));
  }
}

// A layer that is chosen where there is no network comes when there is one.
Routine MapPlacemarkProvider::CreateSwitchedOn(TileId tileId, Layers layers) {
  RetryPause pause;
  while (!layers.empty()) {
    const auto creating = AsTask(CreatePlacemarksOf(tileId, layers));
    co_yield creating.Run();
    if (!creating.IsFaulted()) co_return;
    _log->LogException(creating.Exception());
    co_yield pause.Wait();
    std::erase_if(layers, [](const Guid& layer) { return !IsShown(layer); });
  }
}

Routine MapPlacemarkProvider::CreatePlacemarks(TileId tileId, SceneLayersOptions sceneLayersOptions) {
  _tiles[tileId];
  co_yield CreatePlacemarksOf(tileId, sceneLayersOptions.ActiveSceneLayers(LayersGroup::All));
}

template <class Condition>
void MapPlacemarkProvider::DestroyWhere(Tile& tile, Condition condition) {
  std::erase_if(tile.Drawn, [&](const Ref<PlacemarkController>& controller) {
    if (!controller || !condition(controller->PlacemarkViewModel)) return !controller;
    Destroy(Ref<SceneObject>(&controller->Object()));
    return true;
  });
}

void MapPlacemarkProvider::RemovePlacemarks(const TileId& tileId) {
  if (const auto known = _tiles.find(tileId); known != _tiles.end()) {
    DestroyWhere(known->second, [](const auto&) { return true; });
    for (RoutineHandle& routine : known->second.Drawing) routine.Stop();
    _tiles.erase(known);
  }
  _placemarksCache.clear();
  ClearPlacemarksSymbols();
}

void MapPlacemarkProvider::ShowPlacemarks(const TileId& tileId, bool isShown) {
  const auto known = _tiles.find(tileId);
  if (known == _tiles.end() || std::exchange(known->second.IsShown, isShown) == isShown) return;
  for (const Ref<PlacemarkController>& drawn : known->second.Drawn)
    if (drawn) drawn->Object().SetActive(isShown);
}

void MapPlacemarkProvider::RemovePlacemark(const Guid& dataSourceId, const std::string& placemarkId) {
  const auto isMeant = [&](const PlacemarkPtr& placemark) {
    return placemark->DataSourceId == dataSourceId && placemark->Id == placemarkId;
  };
  for (auto& [id, tile] : _tiles) DestroyWhere(tile, isMeant);
  for (auto& [id, layers] : _placemarksCache)
    for (auto& [layer, placemarks] : layers) std::erase_if(placemarks, isMeant);
}

// Its objects stay on the map until the layer has been fetched anew, which is when it is next shown.
void MapPlacemarkProvider::ForgetLayer(const Guid& layer) {
  ++_forgottenLayers;
  for (auto& [id, layers] : _placemarksCache) layers.erase(layer);
}

// ---- what ----

Routine MapPlacemarkProvider::CreatePlacemarksOf(TileId tileId, Layers layers) {
  Placemarks known = TakeKnown(tileId, layers);
  const int forgottenLayers = _forgottenLayers;
  const auto fetching = AsTask(Fetch(tileId, layers));
  co_yield fetching.Run();
  const PlacemarksSearchResultPtr found = fetching.Result();
  Placemarks placemarks = found->PlacemarkBaseDataList;
  std::erase_if(placemarks, [&](const PlacemarkPtr& placemark) { return !Holds(layers, placemark->SceneLayer); });
  _log->LogInfoFormat("Placemarks loaded for 2D map tile \"{0}\". Count - {1}", tileId, placemarks.size());
  if (forgottenLayers == _forgottenLayers) Keep(tileId, layers, placemarks);
  const auto symbols = _symbols;
  symbols->Add(*found);
  const auto comparing = RunJob([drawn = DrawnOf(tileId, layers), placemarks] { return OutOfDate(drawn, placemarks); });
  co_yield Operation(comparing);
  const std::unordered_set<PlacemarkPtr> outOfDate(comparing->Result().begin(), comparing->Result().end());
  placemarks.insert(placemarks.end(), known.begin(), known.end());
  const auto cutting =
      RunJob([placemarks, tileId, map = MapPositionController] { return LinesOfAll(placemarks, tileId, *map); });
  co_yield Operation(cutting);
  if (const auto tile = _tiles.find(tileId); tile != _tiles.end() && !outOfDate.empty())
    DestroyWhere(tile->second, [&](const PlacemarkPtr& placemark) { return outOfDate.contains(placemark); });
  for (std::size_t i = 0; i < placemarks.size(); ++i) {
    if (i % PLACEMARKS_A_FRAME == 0) co_yield NextFrame{};
    if (!IsShown(placemarks[i]->SceneLayer)) continue;  // any more
    try {
      Load(tileId, placemarks[i], cutting->Result()[i], *symbols);
    } catch (...) {
      _log->LogException(std::current_exception());
    }
  }
}

// The layers that are left are to be fetched.
MapPlacemarkProvider::Placemarks MapPlacemarkProvider::TakeKnown(const TileId& tile, Layers& layers) const {
  Placemarks known;
  const auto cached = _placemarksCache.find(tile);
  if (cached == _placemarksCache.end()) return known;
  std::erase_if(layers, [&](const Guid& layer) {
    const auto placemarks = cached->second.find(layer);
    if (placemarks == cached->second.end()) return false;
    known.insert(known.end(), placemarks->second.begin(), placemarks->second.end());
    return true;
  });
  return known;
}

MapPlacemarkProvider::Placemarks MapPlacemarkProvider::DrawnOf(const TileId& tile, const Layers& layers) const {
  Placemarks placemarks;
  if (const auto known = _tiles.find(tile); known != _tiles.end())
    for (const auto& drawn : known->second.Drawn)
      if (drawn && Holds(layers, drawn->PlacemarkViewModel->SceneLayer))
        placemarks.push_back(drawn->PlacemarkViewModel);
  return placemarks;
}

void MapPlacemarkProvider::Keep(const TileId& tile, const Layers& layers, const Placemarks& fetched) {
  auto& cached = _placemarksCache[tile];
  for (const Guid& layer : layers) cached[layer];
  for (const PlacemarkPtr& placemark : fetched) cached[placemark->SceneLayer].push_back(placemark);
}

RoutineOf<PlacemarksSearchResultPtr> MapPlacemarkProvider::Fetch(TileId tileId, Layers layers) {
  if (layers.empty()) {
    co_yield PlacemarksSearchResultPtr(std::make_shared<PlacemarksSearchResult>());
    co_return;
  }
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const auto search = SearchInTile(tileId, {ObjectType::Point, ObjectType::Line, ObjectType::Area, ObjectType::Unknown},
                                   std::move(layers));
  const CompaniesApiClient client(AppSettings::Instance().BackendServerUrl, SessionProperties());
  const auto searching =
      AsTask(SearchAndTell(client.GetPlacemarksInBBoxDelayed(company->Slug, company->TeamSlug, search)));
  co_yield searching.Run();
  co_yield searching.Result();
}

// ---- how ----

// A record's Id is its own only within its data source.
bool MapPlacemarkProvider::IsDrawn(const TileId& tile, const PlacemarkDataViewModel& placemark) const {
  const auto known = _tiles.find(tile);
  return known != _tiles.end() && std::ranges::any_of(known->second.Drawn, [&](const Ref<PlacemarkController>& drawn) {
           return drawn && drawn->PlacemarkViewModel->Id == placemark.Id &&
                  drawn->PlacemarkViewModel->DataSourceId == placemark.DataSourceId;
         });
}

void MapPlacemarkProvider::Load(const TileId& tile, const PlacemarkPtr& placemark, const std::vector<MapLine>& lines,
                                MapSymbols& symbols) {
  if (IsDrawn(tile, *placemark) || placemark->IsShapeless()) return;
  if (placemark->IsPoint())
    AddPoints(tile, placemark, symbols);
  else if (placemark->IsLine() && !lines.empty())
    AddLine(tile, placemark, lines, symbols);
  else if (placemark->IsArea())
    AddAreas(tile, placemark, symbols);
}

void MapPlacemarkProvider::Register(const TileId& tile, SceneObject& object, const PlacemarkPtr& placemark,
                                    std::shared_ptr<IHighlighter> highlighter) {
  auto& controller = object.Add<PlacemarkController>();
  controller.PlacemarkViewModel = placemark;
  controller.Highlighter = std::move(highlighter);
  object.Add<PlacemarkInformationHelper>();
  object.SetActive(_tiles[tile].IsShown);
  _tiles[tile].Drawn.push_back(&controller);
}

// Where several are within the finger's reach, the nearest one.
void MapPlacemarkProvider::TapMarker(const Vector2& pixel) const {
  Ref<SceneObject> nearest;
  float least = std::numeric_limits<float>::max();
  for (const PointerHit& hit : HitsAt(pixel)) {
    if (!hit.Target || hit.Target->Parent() != PointPlacemarkContainer.Get()) continue;
    const float distance = glm::distance(RectOf(*hit.Target).ScreenRectangle().Centre(), pixel);
    if (distance < std::exchange(least, std::min(least, distance))) nearest = hit.Target;
  }
  if (nearest) PlacemarkTapped.Invoke(*nearest);
}

void MapPlacemarkProvider::SelectByTap(SceneObject& touched, SceneObject& selected) {
  auto& tap = touched.Add<TapGesture>();
  if (auto* map = RectTransformer->Object().Get<TransformGesture>()) tap.AddFriendly(*map);
  tap.Tapped.AddListener(this, [this, object = Ref<SceneObject>(&selected)](const PointerEvent& finger, int) {
    if (!object) return;
    object->Parent() == PointPlacemarkContainer.Get() ? TapMarker(finger.Position) : PlacemarkTapped.Invoke(*object);
  });
}

void MapPlacemarkProvider::AddPoints(const TileId& tile, const PlacemarkPtr& placemark, const MapSymbols& symbols) {
  for (const auto& point : placemark->GetPointGeometry()) {
    SceneObject& marker = AddPointMarker(
        *PointPlacemarkContainer, symbols.Find(*placemark), HexToColor(VisibleColour(*placemark, placemark->MainColor)),
        MapPositionController->GeoToLocalCoordinates({point->Latitude, point->Longitude}),
        *RectTransformer->ScalingTransform);
    marker.SetName(placemark->Id);
    Register(tile, marker, placemark, std::make_shared<MobileMapObjectHighlighter>());
    SelectByTap(marker, marker);
  }
}

void MapPlacemarkProvider::AddLine(const TileId& tile, const PlacemarkPtr& placemark, const std::vector<MapLine>& lines,
                                   MapSymbols& symbols) {
  const auto material = std::make_shared<Material>("UI/Default");
  if (const TexturePtr picture = placemark->IsLine() ? symbols.FindBand(*placemark) : nullptr)  // none for an outline
    material->SetMainTexture(picture);
  else
    material->SetMainColour(HexToColor(VisibleColour(*placemark, placemark->SecondColor)));
  SceneObject& band =
      CanvasMesh::CreateAllInOneLineMesh(*LinePlacemarksContainer, lines, material, *RectTransformer->ScalingTransform);
  band.SetName(placemark->Id);
  Register(tile, band, placemark, std::make_shared<NoHighlighter>());
  SelectByTap(*band.Children().front(), band);
}

void MapPlacemarkProvider::AddAreas(const TileId& tile, const PlacemarkPtr& placemark, MapSymbols& symbols) {
  const GeoBoundingBox box(tile.SouthWest(), tile.NorthEast());
  SceneObject* const known = AreaPlacemarksContainer->FindChild(placemark->Id);
  SceneObject& area = known ? *known : *SceneObject::Create(placemark->Id, AreaPlacemarksContainer.Get());
  for (const auto& polygon : placemark->GetPoligonGeometries()) {
    GeoBoundingBox::Coordinates ring;
    for (const PointGeometry& point : polygon->Points) ring.emplace_back(point.Latitude, point.Longitude);
    if (ring.size() > 1 && ring.front() == ring.back()) ring.pop_back();
    std::vector<GeoBoundingBox::Coordinates> parts{ring};
    try {
      parts = box.GetPolygonSegments(ring);
    } catch (const std::exception& error) {
      _log->LogWarningFormat("Unable to optimize polygon for placemark {0}, datasource {1}, layer{2}. Exception: {3}",
                             placemark->Id, placemark->DataSourceSlug, placemark->LayerId, error.what());
    }
    for (const auto& part : parts) {
      std::vector<Vector2> vertices;
      for (const GeoCoordinate& point : part) vertices.push_back(MapPositionController->GeoToLocalCoordinates(point));
      SceneObject& shape = CanvasPolygon::CreatePolygon(area, vertices, HexToColor(placemark->MainColor));
      shape.SetName("AreaPolygon");
      Register(tile, shape, placemark, std::make_shared<NoHighlighter>());
    }
    if (IsColour(placemark->MainColor) || ring.empty()) continue;
    const std::vector<MapLine> outline = OutlineIn(box, ring, *MapPositionController);
    if (!outline.empty()) AddLine(tile, placemark, outline, symbols);
  }
}

}  // namespace plom
