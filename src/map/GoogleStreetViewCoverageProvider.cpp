/*
 * Lays a picture of the street coverage over each requested map tile and reports taps on these
 * pictures. Loading a tile shows its existing picture or starts a routine on the tile, which
 * downloads the image, decodes it in a job and adds it to the container. Pictures are found by the
 * name of their tile, so these names must be unique among the tiles. Unloading merely hides a
 * picture; it is destroyed during a later cleanup, once its tile is gone.
 */
#include "GoogleStreetViewCoverageProvider.h"

#include "ExecutionContext.h"
#include "Recognisers.h"
#include "SceneExtensions.h"
#include "Task.h"
#include "ThrowIfEmpty.h"
#include "WidgetTemplates.h"

namespace plom {
namespace {

void ThrowIfDestroyed(const Ref<MapTile>& tile) {
  if (!tile) throw std::invalid_argument("Map tile has to exist and not be destroyed.");
}

}  // namespace

GoogleStreetViewCoverageProvider::GoogleStreetViewCoverageProvider(SceneObject* container)
    : _apiClient(SessionProperties()),
      _container(container),
      _log(LogManager::GetLogger<GoogleStreetViewCoverageProvider>()),
      _loadingTiles(std::make_shared<std::set<std::string>>()) {
  ThrowIfEmpty(_container, "container");
}

// Hides the overlay and each of its pictures, because the map may show other tiles when the overlay is shown again.
void GoogleStreetViewCoverageProvider::Hide() {
  for (SceneObject* picture : _container->Children()) picture->SetActive(false);
  _container->SetActive(false);
  RemoveUnusedPictures();
}

void GoogleStreetViewCoverageProvider::RemoveUnusedPictures() {
  // An entry whose tile has been destroyed holds an empty reference. These entries must go first,
  // because the loop below keeps every picture whose name is still listed.
  std::erase_if(_requestedTiles, [](const auto& tile) { return !tile.second; });
  for (SceneObject* picture : _container->Children())
    if (!_requestedTiles.contains(picture->Name())) Destroy(Ref(picture));
}

void GoogleStreetViewCoverageProvider::Clear() { DestroyChildren(*_container); }

void GoogleStreetViewCoverageProvider::LoadAdditionalData(const Ref<MapTile>& mapTile) {
  ThrowIfDestroyed(mapTile);
  const std::string& tileName = mapTile->Object().Name();
  _requestedTiles[tileName] = mapTile;
  if (SceneObject* picture = _container->FindChild(tileName)) return picture->SetActive(true);
  // Inserting fails if the name is already there, so a tile requested again during its download
  // does not start a second one.
  if (_loadingTiles->insert(tileName).second)
    mapTile->StartRoutine(Load(this, mapTile));  // stops if the tile is destroyed
}

Routine GoogleStreetViewCoverageProvider::Load(GoogleStreetViewCoverageProvider* provider, Ref<MapTile> tile) {
  const std::string tileName = tile->Object().Name();
  // The deleter of a shared_ptr runs even for a null pointer, so the name is removed however the
  // routine ends, also when it is stopped midway. It shares ownership of the set and thus does not
  // need the provider.
  const std::shared_ptr<void> removeNameAtEnd(
      nullptr, [tileName, loadingTiles = provider->_loadingTiles](void*) { loadingTiles->erase(tileName); });
  const TileId& tileId = tile->TileId();
  const auto imageRequest =
      AsTask(provider->_apiClient.GetStreetViewCoverageImage(tileId.X(), tileId.Y(), tileId.Zoom()));
  co_yield imageRequest.Run();
  if (imageRequest.IsFaulted()) {
    provider->_log->LogException(imageRequest.Exception());
    co_return;
  }
  const auto decodeJob = RunJob([bytes = imageRequest.Result()] { return Texture::Decode(bytes); });
  co_yield Operation(decodeJob);
  // The tile may have been destroyed during the waits, so it is checked again.
  if (tile) provider->AddTilePicture(*tile, decodeJob->Result());
}

void GoogleStreetViewCoverageProvider::AddTilePicture(const MapTile& tile, TexturePtr picture) {
  auto& image = AddImage(*_container, tile.Object().Name(), WHITE, std::move(picture));
  RectOf(image.Object()).SetSizeDelta(RectOf(tile.Object()).Size());
  image.Object().SetLocalPosition(tile.Object().LocalPosition());
  // The overlay may have been hidden during the download; the new picture then starts hidden, like
  // those that Hide() switched off.
  image.Object().SetActive(_container->IsActiveSelf());
  image.Object().Add<TapGesture>().Tapped.AddListener(
      this, [this](const PointerEvent& tap, int) { StreetViewLocationSelectedEvent.Invoke(tap.Position); });
  RemoveUnusedPictures();
}

void GoogleStreetViewCoverageProvider::UnloadAdditionalData(const Ref<MapTile>& mapTile) {
  ThrowIfDestroyed(mapTile);
  if (SceneObject* picture = _container->FindChild(mapTile->Object().Name())) picture->SetActive(false);
}

}  // namespace plom
