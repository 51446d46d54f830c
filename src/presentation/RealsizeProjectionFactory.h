// Creates a second, solid strip along the mark of a line. It shows the real width of the line, or a glow round the
// mark.
#pragma once

#include "ProjectionRenderer.h"

namespace plom {

struct RealsizeProjectionFactory {
  // Shows the strip below the mark, as its child with this name. If the child already exists, it is updated to the
  // mark's present vertices. Sizes are in metres.
  static ProjectionRenderer& CreateRealsizeProjection(const ProjectionRenderer& mark, const std::string& name,
                                                      float halfWidth, float metresBelowMark, Colour colour);
};

}  // namespace plom
