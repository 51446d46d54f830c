#include "BimProgress.h"

#include "BimLoadProgressManager.h"
#include "IPlacemarkSelector.h"
#include "MobileMainSceneManager.h"

namespace plom {

void BimProgress::OnCreated() {
  _progress = &Object().Add<BimLoadProgressManager>();
  _progress->OnShowDetailsRequested.AddListener(this, [this] {
    if (!Main().CanSelectObjects() || !Main().Handles(MainSceneEvent::BimProgressDetailsRequested)) return;
    SingletonOf<IPlacemarkSelector>().DeselectPlacemark();  // also closes its info card
    TriggerEvent(MainSceneEvent::BimProgressDetailsRequested);
  });
  TriggerOn(_progress->OnHideDetailsRequested, MainSceneEvent::CloseBimProgressDetailsRequested);
}

void BimProgress::ShowBimProgressDetails() {
  _log->LogInfo("FSM ACTION Show bim progress details.");
  _progress->ShowProgressDetails();
}

void BimProgress::HideBimProgressDetails() {
  _log->LogInfo("FSM ACTION Hide bim progress details.");
  _progress->HideProgressDetails();
}

}  // namespace plom
