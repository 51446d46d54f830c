// A bar among the notifications while models load; a tap on it asks for the details of each source.
#pragma once

#include "BimProgressDetailsController.h"
#include "IBimLoadProgressManager.h"
#include "INotificationManager.h"
#include "LogManager.h"

namespace plom {

class BimLoadProgressManager : public Component, public IBimLoadProgressManager {
 public:
  static constexpr double BAR_DELAY_SECONDS = 0.5;  // what is quicker needs no bar

  void OnCreated() override;
  void ShowProgressDetails() override;
  void HideProgressDetails() override;
  // The details of an earlier load make room for those of the new one.
  void SetupNewProgress(const BimDataProgressTrackerPtr& progressTracker) override;

 private:
  void ShowBar();
  void HideBar();
  void OnComplete();
  void CreateDetails();

  BimDataProgressTrackerPtr _currentTracker;  // none: nothing loads
  Ref<BimProgressDetailsController> _currentProgressDetails;
  Ref<ImageGraphic> _progressImage;  // of the bar
  Guid _progressBarNotificationId;
  float _progress = 0;
  LogPtr _log;
};

}  // namespace plom
