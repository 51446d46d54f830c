// Shows the user how far the load of models has come. Looked up in the scene; without one nothing is shown.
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
