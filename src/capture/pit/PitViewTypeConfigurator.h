// Creates the object that draws the pit, in the type that the user has chosen.
#pragma once

#include "DefaultPitViewController.h"
#include "LogManager.h"

namespace plom {

class PitViewTypeConfigurator : public Component {
 public:
  // Far away and without size, so that the shaders cut nothing out.
  static constexpr PitViewConfiguration NO_PIT{Vector3(999999), 0, 0};

  PitViewConfiguration& Configuration() const { return _pit->Configuration; }
  // Replaces the pit, but keeps its position and size. Throws std::out_of_range for an unknown type.
  void SetPitViewType(PitViewType requiredType);
  void DestroyPitView();
  void SetMeasurementSystem(MeasurementSystem system);
  bool IsPitViewDestroyed() const { return _wasPitViewCreated && !_pitView; }

  void OnCreated() override;

 private:
  const LogPtr _log = LogManager::GetLogger<PitViewTypeConfigurator>();
  Ref<ScenePit> _pit;
  Ref<DefaultPitViewController> _pitView;
  bool _wasPitViewCreated = false;
};

}  // namespace plom
