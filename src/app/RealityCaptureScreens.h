// Opens the screen on which the user records videos and scans of the site, and manages their uploads.
#pragma once

#include "MainScenePart.h"
#include "RealityCapturesUploadHistory.h"
#include "StoredData.h"

namespace plom {

class RealityCaptureScreens : public MainScenePart {
 public:
  void OnFirstFrame() override;

  std::shared_ptr<IRealityCapturesUploadHistory> UploadHistory() const {
    return _realityCaptureEntryPoint->RealityCapturesUploadHistory;
  }

  void CreateRealityCaptureMenu();
  void CloseRealityCaptureMenu();
  void SetRealityCaptureConfig();  // selects scans or videos
  void InterruptUploads();         // stops all uploads until the next UpdateVideosHistory()
  void UpdateVideosHistory();      // loads the recordings of the active team, and continues their uploads

 private:
  void HideRealityCaptureAndShowMainMenuIfNeed();

  std::optional<RealityCaptureEntryPoint> _realityCaptureEntryPoint;
  const std::shared_ptr<StoredBooleanData> _isScanMode = std::make_shared<StoredBooleanData>(true);
  Ref<class RealityCaptureMenuController> _realityCaptureMenu;
};

}  // namespace plom
