// How one placemark looks in each of the scene's modes.
#pragma once

#include "ISceneDisplay.h"
#include "PlacemarkRef.h"

namespace plom {

// Which is seen, the object or its mark on the ground. A hidden object appears while the eye rests on its mark.
void ApplySceneMode(const PlacemarkRef& placemark, SceneMode mode);
// Only areas are shaded.
void ApplySurfaceShading(const PlacemarkRef& placemark, SurfaceShadingType shading);
// Without a pit, areas get their shading back.
void ApplyRenderMode(const PlacemarkRef& placemark, RenderMode mode, SurfaceShadingType shading);

}  // namespace plom
