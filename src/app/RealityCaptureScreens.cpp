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
  const auto& locationCorrections = SingletonOf<LocationCorrections>();
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  _realityCaptureMenu = &OpenScreen<RealityCaptureMenuController>(&BuildRealityCaptureMenu, "RealityCaptureMenu");
  GnssAccuracyBubblesController& accuracyBubbles = *_realityCaptureMenu->AccuracyBubbles;
  accuracyBubbles.Initialize(locationCorrections.CorrectionEvents(), options.MeasurementSystem,
                             locationCorrections.BubbleState());
  accuracyBubbles.SetAccuracyBubblesVisible(options.IsAccuracyGnssInfoEnabled);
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

// Selects if the screen starts with scans or with videos when it is opened next. The screen checks if scans are
// allowed.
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
