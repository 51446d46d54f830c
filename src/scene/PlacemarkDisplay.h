// Functions that apply the scene's display settings to a single placemark.
#pragma once

#include "ISceneDisplay.h"
#include "PlacemarkRef.h"

namespace plom {

// Shows or hides the object and its mark on the ground. The mark has the object's colour in the modes where marks
// replace objects.
void ApplySceneMode(const PlacemarkRef& placemark, SceneMode mode);
// Changes only the marks of lines and areas.
void ApplyProjectionType(const PlacemarkRef& placemark, ProjectionType type);
// Changes only areas.
void ApplySurfaceShading(const PlacemarkRef& placemark, SurfaceShadingType shading);
// In TransparentMode, which means that no pit is open, areas get their shading back.
void ApplyRenderMode(const PlacemarkRef& placemark, RenderMode mode, SurfaceShadingType shading);

}  // namespace plom
