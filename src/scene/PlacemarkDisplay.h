// Functions that apply the scene's display settings to a single placemark.
#pragma once

#include "ISceneDisplay.h"
#include "PlacemarkRef.h"

namespace plom {

// Shows or hides the object and its mark on the ground. The mark has the object's colour in the modes where marks
// replace objects.
void ApplySceneMode(const PlacemarkRef& placemark, SceneMode mode);
// Draws the mark of a line or area solid, or with its texture, such as dashes. The marks of points do not change.
void ApplyProjectionType(const PlacemarkRef& placemark, ProjectionType type);
// Sets how the surface of an area is drawn, for example with a grid. Other placemarks do not change.
void ApplySurfaceShading(const PlacemarkRef& placemark, SurfaceShadingType shading);
// Sets the shader for a render mode. In TransparentMode, no pit is open, and areas get their surface shading back.
void ApplyRenderMode(const PlacemarkRef& placemark, RenderMode mode, SurfaceShadingType shading);

}  // namespace plom
