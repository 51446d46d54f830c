#include "BimProgress.h"

#include "BimLoadProgressManager.h"
#include "IPlacemarkSelector.h"
#include "MobileMainSceneManager.h"

namespace plom {

void BimProgress::OnCreated() {
  _progressManager = &Object().Add<BimLoadProgressManager>();
  _progressManager->OnShowDetailsRequested.AddListener(this, [this] {
    if (!Main().CanSelectObjects() || !Main().HasTransitionFor(MainSceneEvent::BimProgressDetailsRequested)) return;
    SingletonOf<IPlacemarkSelector>().DeselectPlacemark();  // also closes its info card
    TriggerEvent(MainSceneEvent::BimProgressDetailsRequested);
  });
  TriggerEventWhen(_progressManager->OnHideDetailsRequested, MainSceneEvent::CloseBimProgressDetailsRequested);
}

void BimProgress::ShowBimProgressDetails() {
  _log->LogInfo("FSM ACTION Show bim progress details.");
  _progressManager->ShowProgressDetails();
}

void BimProgress::HideBimProgressDetails() {
  _log->LogInfo("FSM ACTION Hide bim progress details.");
  _progressManager->HideProgressDetails();
}

}  // namespace plom
