// Shows a progress bar among the notifications while building models are being loaded. A tap on the bar requests the
// details.
#pragma once

#include "BimProgressDetailsController.h"
#include "IBimLoadProgressManager.h"
#include "INotificationManager.h"
#include "LogManager.h"

namespace plom {

class BimLoadProgressManager : public Component, public IBimLoadProgressManager {
 public:
  static constexpr double BAR_DELAY_SECONDS = 0.5;  // faster loads show no bar

  void OnCreated() override;
  void ShowProgressDetails() override;
  void HideProgressDetails() override;
  // Replaces the previous load: from now on, the progress of this load is shown.
  void SetupNewProgress(const BimDataProgressTrackerPtr& progressTracker) override;

 private:
  void ShowProgressBar();
  void HideProgressBar();
  void OnComplete();
  void CreateProgressDetails();

  BimDataProgressTrackerPtr _currentTracker;  // null while nothing is loading
  Ref<BimProgressDetailsController> _currentProgressDetails;
  Ref<ImageGraphic> _progressImage;  // the filled part of the bar; null without a bar
  Guid _progressBarNotificationId;
  float _loadProgress = 0;  // from 0 to 1
  LogPtr _log;
};

}  // namespace plom
