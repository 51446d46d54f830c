// A second, solid band along the mark of a line: how wide the line really is, or a glow round the mark.
#pragma once

#include "ProjectionRenderer.h"

namespace plom {

struct RealsizeProjectionFactory {
  // Shown below the band, which keeps it under this name; asked for again, it follows the band as it lies by now. Sizes
  // in metres.
  static ProjectionRenderer& CreateRealsizeProjection(const ProjectionRenderer& band, const std::string& name,
                                                      float halfWidth, float metresBelow, Colour colour);
};

}  // namespace plom
