#include "PitViewTypeConfigurator.h"

#include "Scene.h"
#include "SceneExtensions.h"

namespace plom {

void PitViewTypeConfigurator::OnCreated() {
  _pit = FindComponent<ScenePit>();
  if (!_pit) _pit = &Object().Add<ScenePit>();
  DestroyPitView();
}

void PitViewTypeConfigurator::SetPitViewType(PitViewType requiredType) {
  const MeasurementSystem system = _current ? _current->CurrentMeasurementSystem : MeasurementSystem::Metric;
  if (_current) Destroy(Ref<SceneObject>(&_current->Object()));
  const auto object = Instantiate(PitTemplate(requiredType), "Pit");
  AddToRoot(*object).SetPosition(Configuration().Position);
  _current = object->Get<DefaultPitViewController>();
  _current->CurrentMeasurementSystem = system;
  _wasCreated = true;
}

void PitViewTypeConfigurator::DestroyPitView() {
  if (_current) Destroy(Ref<SceneObject>(&_current->Object()));
  _current = nullptr;
  _wasCreated = false;
  Configuration() = NO_PIT;
  SetPitShaderParameters(Configuration());
}

void PitViewTypeConfigurator::SetMeasurementSystem(MeasurementSystem system) {
  if (_current)
    _current->CurrentMeasurementSystem = system;
  else
    _log->LogError(
        "No one pit view type was initialized. Starts to change measurement system after pit view initialization");
}

}  // namespace plom
