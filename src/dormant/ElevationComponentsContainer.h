// The parents of placemarks and their marks, and the surfaces from which heights are measured: each for ellipsoidal
// heights and for heights above the terrain.
#pragma once

#include "ISurface.h"
#include "SceneObject.h"
#include "ThrowIfEmpty.h"

namespace plom {

struct ElevationComponentsContainer {
  Ref<SceneObject> EllipsoidalPlacemarksContainer, LandscapePlacemarksContainer;
  Ref<SceneObject> EllipsoidalProjectionsContainer, LandscapeProjectionsContainer;
  Ref<ISurfacePointDetector> EllipsoidalSurfacePointDetector, LandscapeSurfacePointDetector;

  // Throws std::invalid_argument with the name of the first member that is null.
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
