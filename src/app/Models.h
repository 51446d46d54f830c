// The progress of the models that are loading.
#pragma once

#include "MainScenePart.h"

namespace plom {

class Models : public MainScenePart {
 public:
  void ShowBimProgressDetails() {
    Missing("the progress of models"), TriggerEvent(MainSceneEvent::CloseBimProgressDetailsRequested);
  }
  void HideBimProgressDetails() {}
};

}  // namespace plom
