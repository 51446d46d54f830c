/*
 * Loads the street around a location as six pictures and sets them as one cube texture on a
 * material. CreateStreetViewVisualization() starts LoadPanorama(), which asks the provider for one
 * picture after the other. GoogleStreetViewProvider gets the bytes from its client, and
 * DownloadImage() decodes them in a job. The material changes only after the sixth picture, so a
 * load that ends early leaves the old panorama. The scene object from BuildPanorama() follows the
 * camera.
 */
#include "StreetViewPanorama.h"

#include "NotifyUser.h"
#include "Refusal.h"
#include "Renderer.h"
#include "RetryPause.h"
#include "SceneExtensions.h"
#include "Task.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

// Heading is added to the azimuth of the panorama, whereas Pitch is passed on as it is.
// TextureFace must stay paired with its angles: the picture with pitch 90 belongs on NegativeY,
// the one with pitch -90 on PositiveY.
struct CubeSide {
  plom::Face Face;
  double Heading, Pitch;
  CubeFace TextureFace;
};
// The six pictures, in the order in which they are requested.
constexpr std::array<CubeSide, 6> CUBE_SIDES{{{Face::Front, 0, 0, CubeFace::PositiveZ},
                                              {Face::Right, 90, 0, CubeFace::PositiveX},
                                              {Face::Back, 180, 0, CubeFace::NegativeZ},
                                              {Face::Left, 270, 0, CubeFace::NegativeX},
                                              {Face::Up, 0, 90, CubeFace::NegativeY},
                                              {Face::Down, 0, -90, CubeFace::PositiveY}}};

RoutineOf<std::shared_ptr<Image>> DownloadImage(RoutineOf<std::string> request) {
  const auto bytesTask = AsTask(std::move(request));
  co_yield bytesTask.Run();
  // Result() throws here if the download failed, so no job starts without bytes. The lambda owns
  // its bytes and does not depend on the routine's variables.
  const auto decodeJob = RunJob([bytes = bytesTask.Result()] { return std::make_shared<Image>(DecodeImage(bytes)); });
  co_yield Operation(decodeJob);
  co_yield std::shared_ptr<Image>(decodeJob->Result());
}

// The parameters are values, not references, because the routine keeps using them after its caller
// has returned.
Routine LoadPanorama(std::shared_ptr<const IStreetViewProvider> provider, MaterialPtr material, int facePixels,
                     GeoCoordinate location, double azimuth, std::shared_ptr<void> loaderToken) {
  std::array<std::shared_ptr<Image>, CUBE_SIDES.size()> pictures;
  RetryPause retryPause(RetryPause::SEARCH_PAUSE_SECONDS);
  bool isUserNotified = false;
  for (std::size_t i = 0; i < CUBE_SIDES.size();) {
    // The sum is not reduced to 360 degrees: with azimuth 300, the left picture is requested with
    // heading 570. Six square pictures of 90 degrees cover the whole cube without gaps.
    const auto pictureTask =
        AsTask(provider->GetStreetViewImage(location, facePixels, facePixels, azimuth + CUBE_SIDES[i].Heading,
                                            CUBE_SIDES[i].Pitch, CubemapStreetViewVisualizer::SUPPORTED_FIELD_OF_VIEW));
    co_yield pictureTask.Run();
    // A refusal skips this block, and Result() below throws it. After any other failure, i stays
    // the same, so the same picture is requested again.
    if (pictureTask.IsFaulted() && !IsRequestRefused(pictureTask.Exception())) {
      loaderToken = nullptr;
      // The flag is declared outside the loop, so one message covers the failures of all six
      // pictures.
      if (!std::exchange(isUserNotified, true)) NotifyUser(NotificationType::Warning, "StreetView/late");
      co_yield retryPause.Wait();
      continue;
    }
    pictures[i++] = pictureTask.Result();
    retryPause.Reset();
  }
  const TexturePtr cubeTexture = Texture::CreateCube(facePixels);
  for (std::size_t i = 0; i < CUBE_SIDES.size(); ++i) cubeTexture->SetFace(CUBE_SIDES[i].TextureFace, *pictures[i]);
  material->SetTexture("_Cube", cubeTexture);
}

}  // namespace

GoogleStreetViewProvider::GoogleStreetViewProvider(const std::string& googleApiKey,
                                                   const SessionPtr& executionContext) {
  ThrowIfEmpty(googleApiKey, "googleApiKey");
  ThrowIfEmpty(executionContext, "executionContext");
  _client = std::make_unique<GoogleStreetViewApiClient>(googleApiKey, executionContext);
}

RoutineOf<std::shared_ptr<Image>> GoogleStreetViewProvider::GetStreetViewImage(GeoCoordinate location, int width,
                                                                               int height, double heading, double pitch,
                                                                               double fov) const {
  return DownloadImage(
      _client->GetStreetViewImagery(location.Latitude, location.Longitude, width, height, heading, pitch, fov));
}

CubemapStreetViewVisualizer::CubemapStreetViewVisualizer(std::shared_ptr<const IStreetViewProvider> streetViewProvider,
                                                         MaterialPtr cubemapStreetViewMaterial, int texturesSize)
    : _streetViewProvider(std::move(streetViewProvider)),
      _panoramaMaterial(std::move(cubemapStreetViewMaterial)),
      _textureSize(texturesSize) {
  // Checks the members, because the parameters have been moved from and are null by now.
  ThrowIfEmpty(_streetViewProvider, "streetViewProvider");
  ThrowIfEmpty(_panoramaMaterial, "cubemapStreetViewMaterial");
}

Routine CubemapStreetViewVisualizer::CreateStreetViewVisualization(GeoCoordinate location, double azimuth,
                                                                   std::shared_ptr<void> loaderToken) const {
  return LoadPanorama(_streetViewProvider, _panoramaMaterial, _textureSize, location, azimuth, std::move(loaderToken));
}

// Only the position follows the camera. The rotation stays, so the pictures keep their compass
// directions when the user turns.
void PanoramicViewController::OnEveryFrame() { Object().SetPosition(MainCamera().Position()); }

void BuildPanorama(SceneObject& root) {
  constexpr float CUBE_SIZE = 400;  // metres
  root.Add<PanoramicViewController>();
  auto& cubeRenderer = root.Add<MeshRenderer>();
  cubeRenderer.SetSharedMesh(CubeMesh());
  cubeRenderer.SetSharedMaterial(std::make_shared<Material>("Panorama"));
  root.SetLocalScale(Vector3(CUBE_SIZE));
}

}  // namespace plom
