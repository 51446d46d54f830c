// The progress of the models that are loading.
#pragma once

#include "IBimLoadProgressManager.h"
#include "MainScenePart.h"

namespace plom {

class Models : public MainScenePart {
 public:
  void OnCreated() override;
  void ShowBimProgressDetails() { _progress->ShowProgressDetails(); }
  void HideBimProgressDetails() { _progress->HideProgressDetails(); }

 private:
  Ref<IBimLoadProgressManager> _progress;
};

}  // namespace plom
