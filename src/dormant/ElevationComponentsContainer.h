// What placemarks of both kinds of heights hang below, and the grounds they are measured from.
#pragma once

#include "ExpectGiven.h"
#include "ISurface.h"
#include "SceneObject.h"

namespace plom {

struct ElevationComponentsContainer {
  Ref<SceneObject> EllipsoidalPlacemarksContainer, LandscapePlacemarksContainer;
  Ref<SceneObject> EllipsoidalProjectionsContainer, LandscapeProjectionsContainer;
  Ref<ISurfacePointDetector> EllipsoidalSurfacePointDetector, LandscapeSurfacePointDetector;

  // An std::invalid_argument names the first that is missing.
  void Validate() const {
    ExpectGiven(EllipsoidalPlacemarksContainer, "ellipsoidalPlacemarksContainer");
    ExpectGiven(EllipsoidalProjectionsContainer, "ellipsoidalProjectionsContainer");
    ExpectGiven(LandscapePlacemarksContainer, "landscapePlacemarksContainer");
    ExpectGiven(LandscapeProjectionsContainer, "landscapeProjectionsContainer");
    ExpectGiven(EllipsoidalSurfacePointDetector, "ellipsoidalDetector");
    ExpectGiven(LandscapeSurfacePointDetector, "landscapeDetector");
  }
};

}  // namespace plom
