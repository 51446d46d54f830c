// How one placemark looks in each of the scene's modes.
#pragma once

#include "ISceneDisplay.h"
#include "PlacemarkRef.h"

namespace plom {

// Which is seen, the object or its mark on the ground; where only the mark is, it has the object's colour.
void ApplySceneMode(const PlacemarkRef& placemark, SceneMode mode);
void ApplyProjectionType(const PlacemarkRef& placemark, ProjectionType type);  // of lines and areas
// Only areas are shaded.
void ApplySurfaceShading(const PlacemarkRef& placemark, SurfaceShadingType shading);
// Without a pit, areas get their shading back.
void ApplyRenderMode(const PlacemarkRef& placemark, RenderMode mode, SurfaceShadingType shading);

}  // namespace plom
