// The demo organisation's street, its pipes and manholes around the phone.
#pragma once

#include "SceneObject.h"

namespace plom {

void BuildSitePage(SceneObject& root);

}  // namespace plom
