/*
 * Runs the reality capture menu and the uploads that belong to it. The entry point made in the
 * first frame holds the uploader and the history; opening the menu passes this history on together
 * with the accuracy bubbles and the capture configuration. Closing is requested by an event, and
 * CloseRealityCaptureMenu() then removes the screen.
 */
#include "Recordings.h"

#include "Corrections.h"
#include "GnssManager.h"
#include "MobileMainSceneManager.h"
#include "Panels.h"
#include "RealityCaptureMenuController.h"
#include "Scene.h"
#include "Screens.h"

namespace plom {

void Recordings::OnFirstFrame() {
  // Fills the entry point before its uploads are handed to the panel for counting.
  _realityCaptureEntryPoint.emplace(SessionProperties());
  SingletonOf<Panels>().CountUploads(Uploads());
}

void Recordings::CreateRealityCaptureMenu() {
  const auto& corrections = SingletonOf<Corrections>();
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  _realityCaptureMenu = &OpenScreen<RealityCaptureMenuController>(&BuildRealityCaptureMenu, "RealityCaptureMenu");
  GnssAccuracyBubblesController& bubbles = *_realityCaptureMenu->AccuracyBubbles;
  // The bubbles get the current correction state along with the source of later changes, so they
  // need not wait for the next change.
  bubbles.Initialize(corrections.Wrapper(), options.MeasurementSystem, corrections.BubbleState());
  bubbles.SetAccuracyBubblesVisible(options.IsAccuracyGnssInfoEnabled);
  _realityCaptureMenu->Initialize(&SingletonOf<ISceneFrame>().GetEllipsoid(), Uploads(), options.GnssMode,
                                  &SingletonOf<GnssManager>(), _realityCaptureConfig);
  _realityCaptureMenu->CloseMenuTrigerred.AddListener(this, &Recordings::HideRealityCaptureAndShowMainMenuIfNeed);
}

void Recordings::HideRealityCaptureAndShowMainMenuIfNeed() {
  TriggerEvent(MainSceneEvent::CloseRealityCaptureMenu);
  if (_realityCaptureMenu->ShouldShowMainMenuBeforeClose) TriggerEvent(MainSceneEvent::ShowMainMenuRequested);
}

void Recordings::CloseRealityCaptureMenu() { CloseScreen(_realityCaptureMenu); }

// Where the next screen begins. Whether scanning is allowed is asked anew at each opening.
void Recordings::SetRealityCaptureConfig() {
  // False if either the company does not use lidar or the phone cannot build meshes.
  _realityCaptureConfig->Data =
      ExecutionContext::Instance().ActiveCompany()->UseLidar && ARMeshingFacade::IsMeshingSupported();
}

void Recordings::InterruptUploads() {
  // Does nothing while there is no entry point, so it may be called before the first frame.
  if (_realityCaptureEntryPoint) _realityCaptureEntryPoint->VideoUploaderHost->StopAllUploadings();
}

void Recordings::UpdateVideosHistory() {
  // Uploads are halted before the history is replaced, so none of them runs on during the restore.
  InterruptUploads();
  _realityCaptureEntryPoint->RealityCapturesUploadHistory->RestoreHistoryFromPreviousSession();
}

}  // namespace plom
