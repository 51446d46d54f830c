// The pit in the street: which kind it is, and the object that shows it.
#pragma once

#include "DefaultPitViewController.h"
#include "LogManager.h"

namespace plom {

class PitViewTypeConfigurator : public Component {
 public:
  // Far away and without size; shaders then cut nothing.
  static constexpr PitViewConfiguration NO_PIT{Vector3(999999), 0, 0};

  PitViewConfiguration& Configuration() const { return _pit->Configuration; }
  // Replaces the pit; its place and size stay. std::out_of_range for a type that there is none of.
  void SetPitViewType(PitViewType requiredType);
  void DestroyPitView();
  void SetMeasurementSystem(MeasurementSystem system);
  bool IsPitViewDestroyed() const { return _wasCreated && !_current; }

  void OnCreated() override;

 private:
  const LogPtr _log = LogManager::GetLogger<PitViewTypeConfigurator>();
  Ref<ScenePit> _pit;
  Ref<DefaultPitViewController> _current;
  bool _wasCreated = false;
};

}  // namespace plom
