// What placemarks of both kinds of heights hang below, and the grounds they are measured from.
#pragma once

#include "ISurface.h"
#include "SceneObject.h"
#include "ThrowIfEmpty.h"

namespace plom {

struct ElevationComponentsContainer {
  Ref<SceneObject> EllipsoidalPlacemarksContainer, LandscapePlacemarksContainer;
  Ref<SceneObject> EllipsoidalProjectionsContainer, LandscapeProjectionsContainer;
  Ref<ISurfacePointDetector> EllipsoidalSurfacePointDetector, LandscapeSurfacePointDetector;

  // An std::invalid_argument names the first that is missing.
  void Validate() const {
    ThrowIfEmpty(EllipsoidalPlacemarksContainer, "ellipsoidalPlacemarksContainer");
    ThrowIfEmpty(EllipsoidalProjectionsContainer, "ellipsoidalProjectionsContainer");
    ThrowIfEmpty(LandscapePlacemarksContainer, "landscapePlacemarksContainer");
    ThrowIfEmpty(LandscapeProjectionsContainer, "landscapeProjectionsContainer");
    ThrowIfEmpty(EllipsoidalSurfacePointDetector, "ellipsoidalDetector");
    ThrowIfEmpty(LandscapeSurfacePointDetector, "landscapeDetector");
  }
};

}  // namespace plom
