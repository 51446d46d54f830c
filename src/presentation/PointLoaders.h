// Loaders for points: simple shapes, manholes and laterals.
#pragma once

#include "PlacemarkLoader.h"

namespace plom {

// Creates a simple shape in the recorded size, or a manhole of one of the newer kinds.
class ObjectPointLoader : public PlacemarkLoader {
 public:
  explicit ObjectPointLoader(ISceneManager& sceneManager) : PlacemarkLoader(ObjectType::Point, sceneManager) {}

 protected:
  void ValidatePlacemarkData(const PlacemarkBaseDataViewModel& placemark) const override;
  LoadedPlacemarkParts RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) override;
};

// Creates manholes of the older kinds, with a body, a cover and sometimes a lower part. Their heights are always
// measured from the terrain.
class OnGround3DObjectLoader : public PlacemarkLoader {
 public:
  explicit OnGround3DObjectLoader(ISceneManager& sceneManager) : PlacemarkLoader(ObjectType::Point, sceneManager) {}
  bool IsAbsoluteElevation(const PlacemarkBaseDataViewModel&) const override { return false; }

 protected:
  void ValidatePlacemarkData(const PlacemarkBaseDataViewModel& placemark) const override;
  LoadedPlacemarkParts RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) override;

 private:
  double FindManholeEndHeight(const PlacemarkBaseDataViewModel& placemark, const PointGeometry& point) const;
};

// Creates a lateral: a short pipe that branches off a main pipe. It is 2 m deep if no height is recorded.
class LateralObjectLoader : public PlacemarkLoader {
 public:
  static constexpr float DEFAULT_DEPTH = -2;  // metres
  static constexpr float LENGTH = 3.6f;       // metres

  explicit LateralObjectLoader(ISceneManager& sceneManager) : PlacemarkLoader(ObjectType::Point, sceneManager) {}
  static float GetDirectionAngle(const PlacemarkBaseDataViewModel& placemark);  // degrees; 0 if unknown

 protected:
  void ValidatePlacemarkData(const PlacemarkBaseDataViewModel& placemark) const override;
  LoadedPlacemarkParts RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) override;
};

// Uses one of the loaders above, depending on the subtype of the point. A point without data becomes a small pyramid.
class ThreeDimensionalObjectLoader : public PlacemarkLoader {
 public:
  explicit ThreeDimensionalObjectLoader(ISceneManager& sceneManager);
  bool IsAbsoluteElevation(const PlacemarkBaseDataViewModel& placemark) const override;

 protected:
  void ValidatePlacemarkData(const PlacemarkBaseDataViewModel&) const override {}
  LoadedPlacemarkParts RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) override;

 private:
  PlacemarkLoader& FindLoaderForSubtype(const PlacemarkBaseDataViewModel& placemark) const;

  std::map<PointSubtype, std::unique_ptr<PlacemarkLoader>> _3dObjectLoaders;
};

}  // namespace plom
