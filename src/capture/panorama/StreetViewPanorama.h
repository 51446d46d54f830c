// Pictures of a street around the user: six pictures on the faces of a cube.
#pragma once

#include "Component.h"
#include "GeoCoordinate.h"
#include "GoogleStreetViewApiClient.h"
#include "Material.h"
#include "SceneObject.h"

namespace plom {

enum class Face { Front, Back, Left, Right, Up, Down };
PLOM_DESCRIBE_ENUM(Face, Front, Back, Left, Right, Up, Down)

// Loads a picture of the street, as seen from a location. Angles are in degrees.
class IStreetViewProvider {
 public:
  virtual ~IStreetViewProvider() = default;
  virtual RoutineOf<std::shared_ptr<Image>> GetStreetViewImage(GeoCoordinate location, int width, int height,
                                                               double heading, double pitch, double fov) const = 0;
};

class GoogleStreetViewProvider : public IStreetViewProvider {
 public:
  // Throws std::invalid_argument if the key is empty or the context is null.
  GoogleStreetViewProvider(const std::string& googleApiKey, const SessionPtr& executionContext);
  RoutineOf<std::shared_ptr<Image>> GetStreetViewImage(GeoCoordinate location, int width, int height, double heading,
                                                       double pitch, double fov) const override;

 private:
  std::unique_ptr<GoogleStreetViewApiClient> _client;
};

class CubemapStreetViewVisualizer {
 public:
  static constexpr double SUPPORTED_FIELD_OF_VIEW = 90;

  // texturesSize is the width of a face in pixels. Throws std::invalid_argument if the provider or the material is
  // null.
  CubemapStreetViewVisualizer(std::shared_ptr<const IStreetViewProvider> streetViewProvider,
                              MaterialPtr cubemapStreetViewMaterial, int texturesSize);

  // Loads the pictures and sets them as the texture "_Cube" of the material. The picture on the front face shows the
  // view in the direction `azimuth`.
  // - If a request fails, the user gets one message, and the routine retries.
  // - If the server refuses a picture, the routine throws, and the material does not change.
  // loaderToken is released after the first failure or at the end. The visualizer may be destroyed before the routine
  // has finished.
  Routine CreateStreetViewVisualization(GeoCoordinate location, double azimuth,
                                        std::shared_ptr<void> loaderToken = nullptr) const;

 private:
  std::shared_ptr<const IStreetViewProvider> _streetViewProvider;
  MaterialPtr _panoramaMaterial;
  int _textureSize;
};

// Moves the panorama with the camera, so that the user stays at its centre.
class PanoramicViewController : public Component {
 public:
  void OnEveryFrame() override;
};
void BuildPanorama(SceneObject& root);

}  // namespace plom
