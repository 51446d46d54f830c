// Points: bodies of many shapes, manholes, laterals.
#pragma once

#include "PlacemarkLoader.h"

namespace plom {

// A shape of its own size, or a manhole of one of the newer kinds.
class ObjectPointLoader : public PlacemarkLoader {
 public:
  explicit ObjectPointLoader(ISceneManager& sceneManager) : PlacemarkLoader(ObjectType::Point, sceneManager) {}

 protected:
  void ValidatePlacemarkData(const PlacemarkBaseDataViewModel& placemark) const override;
  LoadedPlacemarkParts RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) override;
};

// Manholes of the older kinds: body, cover and lower part, always above the terrain.
class OnGround3DObjectLoader : public PlacemarkLoader {
 public:
  explicit OnGround3DObjectLoader(ISceneManager& sceneManager) : PlacemarkLoader(ObjectType::Point, sceneManager) {}
  bool IsAbsoluteElevation(const PlacemarkBaseDataViewModel&) const override { return false; }

 protected:
  void ValidatePlacemarkData(const PlacemarkBaseDataViewModel& placemark) const override;
  LoadedPlacemarkParts RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) override;

 private:
  double DepthOf(const PlacemarkBaseDataViewModel& placemark, const PointGeometry& point) const;
};

// A connection that leaves a main at an angle, two metres down unless the record knows better.
class LateralObjectLoader : public PlacemarkLoader {
 public:
  static constexpr float DEFAULT_DEPTH = -2;  // metres
  static constexpr float LENGTH = 3.6f;

  explicit LateralObjectLoader(ISceneManager& sceneManager) : PlacemarkLoader(ObjectType::Point, sceneManager) {}
  static float GetDirectionAngle(const PlacemarkBaseDataViewModel& placemark);  // degrees; 0 when it is not known

 protected:
  void ValidatePlacemarkData(const PlacemarkBaseDataViewModel& placemark) const override;
  LoadedPlacemarkParts RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) override;
};

// Chooses one of the above by the point's subtype. A point without data becomes a small pyramid.
class ThreeDimensionalObjectLoader : public PlacemarkLoader {
 public:
  explicit ThreeDimensionalObjectLoader(ISceneManager& sceneManager);
  bool IsAbsoluteElevation(const PlacemarkBaseDataViewModel& placemark) const override;

 protected:
  void ValidatePlacemarkData(const PlacemarkBaseDataViewModel&) const override {}
  LoadedPlacemarkParts RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) override;

 private:
  PlacemarkLoader& LoaderOf(const PlacemarkBaseDataViewModel& placemark) const;

  std::map<PointSubtype, std::unique_ptr<PlacemarkLoader>> _3dObjectLoaders;
};

}  // namespace plom
