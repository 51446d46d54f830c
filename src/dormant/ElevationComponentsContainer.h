// Groups the parts of the scene for two kinds of placemarks: "Ellipsoidal" with heights above the ellipsoid, and
// "Landscape" with heights above the terrain. Each kind has a parent object for placemarks, a parent object for their
// projections on the ground, and a detector for points of the surface from which heights are measured.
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
