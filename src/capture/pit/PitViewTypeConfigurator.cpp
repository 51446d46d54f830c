/*
 * Replaces the object that draws the pit, while position and size stay in the ScenePit, which
 * outlives the change of type.
 */
#include "PitViewTypeConfigurator.h"

#include "Scene.h"
#include "SceneExtensions.h"

namespace plom {

void PitViewTypeConfigurator::OnCreated() {
  _pit = FindComponent<ScenePit>();
  if (!_pit) _pit = &Object().Add<ScenePit>();
  // _pitView is still empty here; the call sets the configuration and the shaders to NO_PIT.
  DestroyPitView();
}

void PitViewTypeConfigurator::SetPitViewType(PitViewType requiredType) {
  // Read before the old pit goes, so that the units survive a change of type.
  const MeasurementSystem measurementSystem = _pitView ? _pitView->CurrentMeasurementSystem : MeasurementSystem::Metric;
  if (_pitView) Destroy(Ref<SceneObject>(&_pitView->Object()));
  const auto pitObject = Instantiate(PitBuilderOf(requiredType), "Pit");
  AddToRoot(*pitObject).SetPosition(Configuration().Position);
  _pitView = pitObject->Get<DefaultPitViewController>();
  _pitView->CurrentMeasurementSystem = measurementSystem;
  _isPitViewExpected = true;
}

void PitViewTypeConfigurator::DestroyPitView() {
  if (_pitView) Destroy(Ref<SceneObject>(&_pitView->Object()));
  _pitView = nullptr;
  // Without this reset, IsPitViewDestroyed() would report this intended removal.
  _isPitViewExpected = false;
  Configuration() = NO_PIT;
  SetPitShaderParameters(Configuration());
}

void PitViewTypeConfigurator::SetMeasurementSystem(MeasurementSystem system) {
  if (_pitView)
    _pitView->CurrentMeasurementSystem = system;
  else
    _log->LogError(
        "No one pit view type was initialized. Starts to change measurement system after pit view initialization");
}

}  // namespace plom
