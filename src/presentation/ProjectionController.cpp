#include "ProjectionController.h"

#include "ISceneDisplay.h"
#include "Scene.h"

namespace plom {

// A timer, as the object itself may be hidden meanwhile.
void ProjectionController::ShowLater(bool isInFocus) {
  constexpr double DELAY_SECONDS = 0.5;  // what the eye only passes over stays as it is
  StartTimer("Projection", DELAY_SECONDS, [this, isInFocus] {
    const bool isHiddenByMode = SingletonOf<ISceneDisplay>().GetCurrentProjectionsMode() == SceneMode::Infrastructure;
    if (ProjectionTubeObject) ProjectionTubeObject->SetActive(isInFocus || !isHiddenByMode);
  });
}

void ProjectionController::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<ProjectionController&>(copy).ProjectionTubeObject = map.Find(ProjectionTubeObject);
}

}  // namespace plom
