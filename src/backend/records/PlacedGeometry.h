// Where the user has placed something, as it stands on record.
#pragma once

#include "Templates.h"

namespace plom {

GeometryPtr ToGeometry(const GeometryDtoPtr& placed);  // none for none
std::vector<PointGeometry> PointsOf(const GeometryPtr& geometry);

}  // namespace plom
