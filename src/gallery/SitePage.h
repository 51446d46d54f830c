// Shows the street of the demo organisation, with the pipes and manholes round the phone.
#pragma once

#include "SceneObject.h"

namespace plom {

void BuildSitePage(SceneObject& root);

}  // namespace plom
