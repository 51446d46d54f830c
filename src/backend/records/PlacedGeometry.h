// Converts a geometry that the user has placed to the geometry of a record.
#pragma once

#include "Templates.h"

namespace plom {

GeometryPtr ToGeometry(const GeometryDtoPtr& placedGeometry);      // null for null
std::vector<PointGeometry> PointsOf(const GeometryPtr& geometry);  // empty for null and for a multi-geometry

}  // namespace plom
