// Loaders for pipes, plain lines and records of unknown type.
#pragma once

#include "AreaLoader.h"

namespace plom {

// Base class of the loaders for pipes and plain lines.
class BaseLineLoader : public PlacemarkLoader {
 public:
  explicit BaseLineLoader(ISceneManager& sceneManager) : PlacemarkLoader(ObjectType::Line, sceneManager) {}

 protected:
  void ValidatePlacemarkData(const PlacemarkBaseDataViewModel& placemark) const override;
  // Returns the vertices of the record's line relative to the origin, in metres. y is the height above the plane that
  // touches the Earth there. If the geometry is not a line, throws std::invalid_argument with this problem as its text.
  static std::vector<Vector3> VerticesOf(const PlacemarkBaseDataViewModel& placemark, const GeoCoordinate& origin,
                                         const char* problem);
  // Returns the heights of the vertices above the terrain or the ellipsoid, which already follow the Earth's curvature.
  static std::vector<float> AltitudesOf(const PlacemarkBaseDataViewModel& placemark);
  bool IsLineUnderground(const std::vector<Vector3>& vertices, const std::vector<float>& altitudes,
                         bool isAbsoluteElevation) const;
  // Completes the object of a line or pipe: sets the renderer's vertices and material, keeps the object at its height
  // above the surface, and adds the mark on the ground and the labels.
  LoadedPlacemarkParts AddLineMeshAndMark(const Ref<SceneObject>& container, AbstractLineRenderer& renderer,
                                          const PlacemarkPtr& placemark, const std::vector<Vector3>& vertices);

 private:
  MaterialsByColour _materialsByColour;
};

// Creates plain lines. They are flat if the record has no height.
class LineObjectLoader : public BaseLineLoader {
 public:
  using BaseLineLoader::BaseLineLoader;

 protected:
  LoadedPlacemarkParts RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) override;
};

// Creates pipes. Forwards plain lines to LineObjectLoader.
class PipeObjectLoader : public BaseLineLoader {
 public:
  explicit PipeObjectLoader(ISceneManager& sceneManager) : BaseLineLoader(sceneManager), _lineLoader(sceneManager) {}
  static float CalculateRadius(const PipeLineDataViewModel& pipe);  // metres

 protected:
  LoadedPlacemarkParts RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) override;

 private:
  LineObjectLoader _lineLoader;
};

// Creates the object of a record of unknown type: a thin pipe, an area or a ball, depending on its geometry.
class UnknownLoader : public PlacemarkLoader {
 public:
  explicit UnknownLoader(ISceneManager& sceneManager)
      : PlacemarkLoader(ObjectType::Unknown, sceneManager), _lineLoader(sceneManager), _areaLoader(sceneManager) {}
  bool IsAbsoluteElevation(const PlacemarkBaseDataViewModel& placemark) const override;

 protected:
  void ValidateObjectType(const PlacemarkBaseDataViewModel& placemark) const override;
  void ValidatePlacemarkData(const PlacemarkBaseDataViewModel&) const override {}
  LoadedPlacemarkParts RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) override;

 private:
  PipeObjectLoader _lineLoader;
  AreaLoader _areaLoader;
};

}  // namespace plom
