// Shows the progress of the 3D models (BIM) that are being loaded.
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
