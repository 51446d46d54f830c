#include "TagScreens.h"

#include "DepthIndicators.h"
#include "SceneManager.h"
#include "TagMarker.h"

namespace plom {

void TagScreens::OnCreated() {
  TagIndicatorController::DepthIndicator = [](SceneObject& root) { root.Add<MobileDepthIndicatorController>(); };
  SingletonOf<SceneManager>().Tags().Marker = &BuildTagMarker;
}

}  // namespace plom
