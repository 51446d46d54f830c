// Shows the progress while models are loaded. BimModelsLoader searches the scene for this component. Without it,
// nothing is shown.
#pragma once

#include "BimDataProgressTracker.h"

namespace plom {

class IBimLoadProgressManager {
 public:
  virtual ~IBimLoadProgressManager() = default;
  Event<> OnShowDetailsRequested;
  Event<> OnHideDetailsRequested;

  virtual void ShowProgressDetails() = 0;
  virtual void HideProgressDetails() = 0;
  virtual void SetupNewProgress(const BimDataProgressTrackerPtr& progressTracker) = 0;
};

}  // namespace plom
