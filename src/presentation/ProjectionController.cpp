#include "ProjectionController.h"

#include "ISceneDisplay.h"
#include "Scene.h"

namespace plom {

// Uses a timer for the delay, because a routine would stop if the object became inactive.
void ProjectionController::ShowOrHideMarkAfterDelay(bool isInFocus) {
  constexpr double DELAY_SECONDS = 0.5;  // ignores objects that the cursor only passes
  StartTimer("Projection", DELAY_SECONDS, [this, isInFocus] {
    const bool isMarkHiddenByMode =
        SingletonOf<ISceneDisplay>().GetCurrentProjectionsMode() == SceneMode::Infrastructure;
    if (ProjectionTubeObject) ProjectionTubeObject->SetActive(isInFocus || !isMarkHiddenByMode);
  });
}

void ProjectionController::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<ProjectionController&>(copy).ProjectionTubeObject = map.Find(ProjectionTubeObject);
}

}  // namespace plom
