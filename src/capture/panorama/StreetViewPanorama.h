// A street as pictures show it, around the viewer: six pictures on the sides of a cube.
#pragma once

#include "Component.h"
#include "GeoCoordinate.h"
#include "GoogleStreetViewApiClient.h"
#include "Material.h"
#include "SceneObject.h"

namespace plom {

enum class Face { Front, Back, Left, Right, Up, Down };
PLOM_DESCRIBE_ENUM(Face, Front, Back, Left, Right, Up, Down)

// Angles in degrees.
class IStreetViewProvider {
 public:
  virtual ~IStreetViewProvider() = default;
  virtual RoutineOf<std::shared_ptr<Image>> GetStreetViewImage(GeoCoordinate location, int width, int height,
                                                               double heading, double pitch, double fov) const = 0;
};

class GoogleStreetViewProvider : public IStreetViewProvider {
 public:
  // Each is an std::invalid_argument when missing.
  GoogleStreetViewProvider(const std::string& googleApiKey, const SessionPtr& executionContext);
  RoutineOf<std::shared_ptr<Image>> GetStreetViewImage(GeoCoordinate location, int width, int height, double heading,
                                                       double pitch, double fov) const override;

 private:
  std::unique_ptr<GoogleStreetViewApiClient> _client;
};

class CubemapStreetViewVisualizer {
 public:
  static constexpr double SUPPORTED_FIELD_OF_VIEW = 90;

  // The faces are that many pixels wide. Provider and material are an std::invalid_argument when missing.
  CubemapStreetViewVisualizer(std::shared_ptr<const IStreetViewProvider> streetViewProvider,
                              MaterialPtr cubemapStreetViewMaterial, int texturesSize);

  // Gives the material its "_Cube", whose front was taken in the direction of the azimuth. Without all pictures the
  // material keeps what it has; those that get no answer are asked for again. The loading sign goes once all are there,
  // or one is late, of which the user is told. The visualizer may go meanwhile.
  Routine CreateStreetViewVisualization(GeoCoordinate location, double azimuth,
                                        std::shared_ptr<void> loadingSign = nullptr) const;

 private:
  std::shared_ptr<const IStreetViewProvider> _streetViewProvider;
  MaterialPtr _material;
  int _textureSize;
};

// Keeps the panorama around the camera.
class PanoramicViewController : public Component {
 public:
  void OnEveryFrame() override;
};
void BuildPanorama(SceneObject& root);

}  // namespace plom
