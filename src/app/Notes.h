// Notes to the office.
#pragma once

#include "MainScenePart.h"

namespace plom {

class Notes : public MainScenePart {
 public:
  void CreateReportingScreen() { Missing("notes"), TriggerEvent(MainSceneEvent::ExitReport); }
  void DestroyReportingScreen() {}
};

}  // namespace plom
