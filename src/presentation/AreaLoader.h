// Loaders for areas, and for records that no other loader can show.
#pragma once

#include "PlacemarkLoader.h"

namespace plom {

// Creates the area as an extruded polygon. Its mark on the ground is the outline.
class AreaLoader : public PlacemarkLoader {
 public:
  explicit AreaLoader(ISceneManager& sceneManager) : PlacemarkLoader(ObjectType::Area, sceneManager) {}

 protected:
  void ValidatePlacemarkData(const PlacemarkBaseDataViewModel& placemark) const override;
  LoadedPlacemarkParts RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) override;
};

// Creates a ball on the ground. Can show every record, also if the loader for its type has failed.
class DefaultLoader : public PlacemarkLoader {
 public:
  explicit DefaultLoader(ISceneManager& sceneManager) : PlacemarkLoader(ObjectType::Unknown, sceneManager) {}
  bool IsAbsoluteElevation(const PlacemarkBaseDataViewModel&) const override { return false; }

 protected:
  void ValidateObjectType(const PlacemarkBaseDataViewModel&) const override {}
  void ValidatePlacemarkData(const PlacemarkBaseDataViewModel&) const override {}
  LoadedPlacemarkParts RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) override;
};

}  // namespace plom
