#include "RealityCaptureScreens.h"

#include "GnssManager.h"
#include "LocationCorrections.h"
#include "MobileMainSceneManager.h"
#include "Panels.h"
#include "RealityCaptureMenuController.h"
#include "Scene.h"
#include "Screens.h"

namespace plom {

void RealityCaptureScreens::OnFirstFrame() {
  _realityCaptureEntryPoint.emplace(SessionProperties());
  SingletonOf<Panels>().ShowUploadCount(Uploads());
}

void RealityCaptureScreens::CreateRealityCaptureMenu() {
  const auto& corrections = SingletonOf<LocationCorrections>();
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  _realityCaptureMenu = &OpenScreen<RealityCaptureMenuController>(&BuildRealityCaptureMenu, "RealityCaptureMenu");
  GnssAccuracyBubblesController& bubbles = *_realityCaptureMenu->AccuracyBubbles;
  bubbles.Initialize(corrections.CorrectionEvents(), options.MeasurementSystem, corrections.BubbleState());
  bubbles.SetAccuracyBubblesVisible(options.IsAccuracyGnssInfoEnabled);
  _realityCaptureMenu->Initialize(&SingletonOf<ISceneReferenceFrame>().GetEllipsoid(), Uploads(), options.GnssMode,
                                  &SingletonOf<GnssManager>(), _isScanMode);
  _realityCaptureMenu->CloseMenuTrigerred.AddListener(this,
                                                      &RealityCaptureScreens::HideRealityCaptureAndShowMainMenuIfNeed);
}

void RealityCaptureScreens::HideRealityCaptureAndShowMainMenuIfNeed() {
  TriggerEvent(MainSceneEvent::CloseRealityCaptureMenu);
  if (_realityCaptureMenu->ShouldShowMainMenuBeforeClose) TriggerEvent(MainSceneEvent::ShowMainMenuRequested);
}

void RealityCaptureScreens::CloseRealityCaptureMenu() { CloseScreen(_realityCaptureMenu); }

// Selects a scan or a video for the next time when the screen is opened. The screen itself checks if scans are allowed.
void RealityCaptureScreens::SetRealityCaptureConfig() {
  _isScanMode->Data = ExecutionContext::Instance().ActiveCompany()->UseLidar && ARMeshingFacade::IsMeshingSupported();
}

void RealityCaptureScreens::InterruptUploads() {
  if (_realityCaptureEntryPoint) _realityCaptureEntryPoint->VideoUploaderHost->StopAllUploadings();
}

void RealityCaptureScreens::UpdateVideosHistory() {
  InterruptUploads();
  _realityCaptureEntryPoint->RealityCapturesUploadHistory->RestoreHistoryFromPreviousSession();
}

}  // namespace plom
