// Pipes, plain lines, and records whose kind nobody has said.
#pragma once

#include "AreaLoader.h"

namespace plom {

// What both kinds of lines share.
class BaseLineLoader : public PlacemarkLoader {
 public:
  explicit BaseLineLoader(ISceneManager& sceneManager) : PlacemarkLoader(ObjectType::Line, sceneManager) {}

 protected:
  void ValidatePlacemarkData(const PlacemarkBaseDataViewModel& placemark) const override;
  // The line's own vertices about the origin, on a plane that touches the Earth there.
  static std::vector<Vector3> VerticesOf(const PlacemarkBaseDataViewModel& placemark, const GeoCoordinate& origin,
                                         const char* problem);
  // Of its vertices: the surface below them is curved already.
  static std::vector<float> AltitudesOf(const PlacemarkBaseDataViewModel& placemark);
  bool IsLineUnderground(const std::vector<Vector3>& vertices, const std::vector<float>& altitudes,
                         bool isAbsoluteElevation) const;
  // Gives the object its line and keeps that above the ground, then describes the placemark.
  LoadedPlacemarkParts Finish(const Ref<SceneObject>& container, AbstractLineRenderer& renderer,
                              const PlacemarkPtr& placemark, const std::vector<Vector3>& vertices);

 private:
  MaterialsByColour _materials;
};

// A flat or raised band.
class LineObjectLoader : public BaseLineLoader {
 public:
  using BaseLineLoader::BaseLineLoader;

 protected:
  LoadedPlacemarkParts RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) override;
};

// A pipe; hands plain lines on to the other.
class PipeObjectLoader : public BaseLineLoader {
 public:
  explicit PipeObjectLoader(ISceneManager& sceneManager) : BaseLineLoader(sceneManager), _lineLoader(sceneManager) {}
  static float CalculateRadius(const PipeLineDataViewModel& pipe);  // metres

 protected:
  LoadedPlacemarkParts RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) override;

 private:
  LineObjectLoader _lineLoader;
};

// By geometry: a thin pipe, an area or a ball.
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
