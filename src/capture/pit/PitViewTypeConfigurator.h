// Creates the object that draws the pit, in the type that the user has chosen.
#pragma once

#include "DefaultPitViewController.h"
#include "LogManager.h"

namespace plom {

class PitViewTypeConfigurator : public Component {
 public:
  // The configuration while there is no pit. Its position is far away and its size is 0, so the shaders draw no pit.
  static constexpr PitViewConfiguration NO_PIT{Vector3(999999), 0, 0};

  PitViewConfiguration& Configuration() const { return _pit->Configuration; }
  // Creates a pit of this type with the current configuration, and destroys the previous pit. Throws std::out_of_range
  // if the type is unknown.
  void SetPitViewType(PitViewType requiredType);
  void DestroyPitView();
  void SetMeasurementSystem(MeasurementSystem system);
  // True if the pit was destroyed, but not by DestroyPitView().
  bool IsPitViewDestroyed() const { return _isPitViewExpected && !_pitView; }

  void OnCreated() override;

 private:
  const LogPtr _log = LogManager::GetLogger<PitViewTypeConfigurator>();
  Ref<ScenePit> _pit;
  Ref<DefaultPitViewController> _pitView;
  bool _isPitViewExpected = false;  // true from SetPitViewType() until DestroyPitView()
};

}  // namespace plom
