/*
 * Opens and closes the reality capture menu and controls the uploads of its recordings.
 * OnFirstFrame() creates the entry point that holds the uploader and the upload history, and the
 * menu and the upload counter share this history. SetRealityCaptureConfig() has to run before the
 * menu opens if its choice is to apply from the start.
 */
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
  // Must come before the next line, because UploadHistory() dereferences this optional.
  _realityCaptureEntryPoint.emplace(SessionProperties());
  SingletonOf<Panels>().ShowUploadCount(UploadHistory());
}

void RealityCaptureScreens::CreateRealityCaptureMenu() {
  const auto& locationCorrections = SingletonOf<LocationCorrections>();
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  _realityCaptureMenu = &OpenScreen<RealityCaptureMenuController>(&BuildRealityCaptureMenu, "RealityCaptureMenu");
  GnssAccuracyBubblesController& accuracyBubbles = *_realityCaptureMenu->AccuracyBubbles;
  accuracyBubbles.Initialize(locationCorrections.CorrectionEvents(), options.MeasurementSystem,
                             locationCorrections.BubbleState());
  accuracyBubbles.SetAccuracyBubblesVisible(options.IsAccuracyGnssInfoEnabled);
  // The menu receives the shared _isScanMode object, not a copy of its value.
  _realityCaptureMenu->Initialize(&SingletonOf<ISceneReferenceFrame>().GetEllipsoid(), UploadHistory(),
                                  options.GnssMode, &SingletonOf<GnssManager>(), _isScanMode);
  _realityCaptureMenu->CloseMenuTrigerred.AddListener(this,
                                                      &RealityCaptureScreens::HideRealityCaptureAndShowMainMenuIfNeed);
}

void RealityCaptureScreens::HideRealityCaptureAndShowMainMenuIfNeed() {
  TriggerEvent(MainSceneEvent::CloseRealityCaptureMenu);
  if (_realityCaptureMenu->ShouldShowMainMenuBeforeClose) TriggerEvent(MainSceneEvent::ShowMainMenuRequested);
}

void RealityCaptureScreens::CloseRealityCaptureMenu() { CloseScreen(_realityCaptureMenu); }

// Lets the capture screen start with scans if the company and the phone support them, otherwise with videos.
void RealityCaptureScreens::SetRealityCaptureConfig() {
  // Both conditions must hold: a company with UseLidar on a phone without meshing support gets
  // false.
  _isScanMode->Data = ExecutionContext::Instance().ActiveCompany()->UseLidar && ARMeshingFacade::IsMeshingSupported();
}

void RealityCaptureScreens::InterruptUploads() {
  // The check allows a call before OnFirstFrame() has created the entry point.
  if (_realityCaptureEntryPoint) _realityCaptureEntryPoint->VideoUploaderHost->StopAllUploadings();
}

void RealityCaptureScreens::UpdateVideosHistory() {
  // Stops the running uploads first, so that those of the previous session do not go on beside the
  // restored ones.
  InterruptUploads();
  _realityCaptureEntryPoint->RealityCapturesUploadHistory->RestoreHistoryFromPreviousSession();
}

}  // namespace plom
