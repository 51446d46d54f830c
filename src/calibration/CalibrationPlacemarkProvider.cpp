/*
 * Loads the placemarks of one map tile from the server and draws them as markers and lines, spread
 * over several frames. CreatePlacemarks() is a routine: it waits for the search, replaces what an
 * earlier load of the tile drew, and then adds the new placemarks in batches. The drawn objects
 * are listed under their tile in _placemarks, and RemovePlacemarks() destroys them from that list.
 * Symbols from the search results collect in _mapSymbols, where the drawing functions look them
 * up.
 */
#include "CalibrationPlacemarkProvider.h"

#include "AppSettings.h"
#include "CompaniesApiClient.h"
#include "ExecutionContext.h"
#include "PlacemarkColours.h"
#include "TextAndLists.h"

namespace plom {
namespace {

constexpr std::size_t PLACEMARKS_PER_FRAME = 5;
constexpr float LINE_WIDTH = 2, ALPHA = 0.5f;

}  // namespace

CalibrationPlacemarkProvider::CalibrationPlacemarkProvider()
    : _log(LogManager::GetLogger<CalibrationPlacemarkProvider>()) {}

Routine CalibrationPlacemarkProvider::CreatePlacemarks(TileId tileId, SceneLayersOptions sceneLayersOptions) {
  // Read once and captured by the search, so that the requests for this tile use the same company
  // even if another becomes active while the routine waits.
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  auto searchRequest = CreateTileSearchRequest(tileId, {ObjectType::Line, ObjectType::Point, ObjectType::Unknown},
                                               sceneLayersOptions.ActiveSceneLayers(LayersGroup::All));
  searchRequest.DisplayAtCalibration = true;
  const CompaniesApiClient client(AppSettings::Instance().BackendServerUrl, SessionProperties());
  const BoxSearch boxSearch([client, company](const PlacemarkSearchInBboxRequest& box) {
    return client.GetPlacemarksInBBox(company->Slug, company->TeamSlug, box);
  });
  const auto searchTask = AsTask(Searches.Find(tileId, boxSearch, searchRequest));
  co_yield searchTask.Run();
  // The result can hold both placemarks and a Failure. What was found is drawn first, and the
  // failure is rethrown at the end.
  const TileSearchResult tileSearchResult = searchTask.Result();
  const PlacemarksSearchResultPtr& searchResult = tileSearchResult.FoundPlacemarks;
  _mapSymbols.Add(*searchResult);
  _log->LogInfoFormat("Placemarks loaded for calibration tile \"{0}\". Count - {1}", tileId, searchResult->Count);
  Objects& drawnObjects = _placemarks[tileId];
  for (const Ref<SceneObject>& object : drawnObjects) Destroy(object);  // from the last load of this tile
  drawnObjects.clear();

  std::vector<PlacemarkPtr> placemarks = searchResult->PlacemarkBaseDataList;
  std::erase_if(placemarks, [](const PlacemarkPtr& placemark) { return placemark->ObjectType == ObjectType::Model3D; });
  // Twelve placemarks, for example, are drawn as 5, 5 and 2, with a wait for the next frame after
  // each batch.
  for (const auto& batch : Batch(placemarks, PLACEMARKS_PER_FRAME)) {
    for (const PlacemarkPtr& placemark : batch) {
      // A placemark that cannot be drawn is logged and skipped, so that the rest of the tile still
      // appears.
      try {
        // The entry is looked up again because RemovePlacemarks() can erase it while the routine
        // waits for a frame, and drawnObjects would then be a dangling reference.
        AddPlacemark(*placemark, tileId, _placemarks[tileId]);
      } catch (...) {
        _log->LogException(std::current_exception());
      }
    }
    co_yield NextFrame{};
  }
  // The tile catches the exception, and requests its placemarks again later.
  if (tileSearchResult.Failure) std::rethrow_exception(tileSearchResult.Failure);
}

void CalibrationPlacemarkProvider::AddPlacemark(const PlacemarkBaseDataViewModel& placemark, const TileId& tile,
                                                Objects& drawnObjects) {
  if (placemark.IsLine()) drawnObjects.push_back(&AddLinePlacemark(placemark, tile));
  if (!placemark.IsPoint()) return;
  // A placemark with several points gets a marker for each of them.
  for (const auto& point : placemark.GetPointGeometry()) {
    const Vector2 position = MapPositionController->GeoToLocalCoordinates({point->Latitude, point->Longitude});
    drawnObjects.push_back(&AddPointMarker(
        *PointPlacemarkContainer, _mapSymbols.Find(placemark),
        HexToColor(ColourOrFallback(placemark, placemark.MainColor)).WithAlpha(ALPHA), position, *ScalingTransform));
  }
}

SceneObject& CalibrationPlacemarkProvider::AddLinePlacemark(const PlacemarkBaseDataViewModel& placemark,
                                                            const TileId& tile) {
  constexpr float WIDTH_UPDATE_SECONDS = 0.1f;
  const std::vector<MapLine> linesInTile = ClipLineToTile(placemark, tile, *MapPositionController);
  if (const TexturePtr texture = _mapSymbols.FindLineTexture(placemark)) {
    const auto material = std::make_shared<Material>("UI/Default");
    material->SetMainTexture(texture);
    SceneObject& texturedLine =
        CanvasMesh::CreateLineMesh(*LinePlacemarksContainer, linesInTile, material, *ScalingTransform);
    texturedLine.SetName(placemark.Id);
    return texturedLine;
  }
  SceneObject& lineObject = CanvasLine::CreateLine(*LinePlacemarksContainer, linesInTile, LINE_WIDTH);
  lineObject.SetName(placemark.Id);
  for (SceneObject* segment : lineObject.Children()) {
    auto& segmentImage = segment->Add<ImageGraphic>();
    segmentImage.SetTint(HexToColor(ColourOrFallback(placemark, placemark.SecondColor)).WithAlpha(ALPHA));
    segmentImage.IsHittable = false;
    // The controller corrects the X axis alone, which is the line's width, so the segment's length
    // still follows the zoom.
    segment->Add<ScaleController>().Initialize(WIDTH_UPDATE_SECONDS, *ScalingTransform, ScaleController::X, true, 1);
  }
  return lineObject;
}

void CalibrationPlacemarkProvider::RemovePlacemarks(const TileId& tileId) {
  const auto placemarks = _placemarks.find(tileId);
  if (placemarks == _placemarks.end())
    return _log->LogWarningFormat("Placemarks for tile '{0}' are not represented.", tileId);
  // The objects are destroyed before the entry is erased, because the entry is what lists them.
  for (const Ref<SceneObject>& object : placemarks->second) Destroy(object);
  _placemarks.erase(placemarks);
}

void CalibrationPlacemarkProvider::RemovePlacemark(const Guid&, const std::string&) {
  throw std::logic_error("The calibration's map does not remove single placemarks.");
}

}  // namespace plom
