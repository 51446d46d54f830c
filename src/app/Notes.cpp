#include "Notes.h"

#include "ReportCreationController.h"

namespace plom {

void Notes::CreateReportingScreen() {
  _log->LogInfo("FSM ACTION Create reporting screen.");
  _reportCreationController = &OpenScreen<ReportCreationController>(&BuildReportCreation, "Note");
  _reportCreationController->ReportingFinished.AddListener(this, [this] { TriggerEvent(MainSceneEvent::ExitReport); });
  _reportCreationController->Init(&SingletonOf<ICursorState>());
}

void Notes::DestroyReportingScreen() {
  _log->LogInfo("FSM ACTION Destroy creating screen.");
  if (_reportCreationController) Destroy(Ref<SceneObject>(&_reportCreationController->Object()));
}

}  // namespace plom
