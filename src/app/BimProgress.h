// Shows the progress of loading building models (BIM), and its details.
#pragma once

#include "IBimLoadProgressManager.h"
#include "MainScenePart.h"

namespace plom {

class BimProgress : public MainScenePart {
 public:
  void OnCreated() override;
  void ShowBimProgressDetails();
  void HideBimProgressDetails();

 private:
  Ref<IBimLoadProgressManager> _progressManager;
};

}  // namespace plom
