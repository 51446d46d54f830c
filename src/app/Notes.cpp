/*
 * Opens the screen for a note, turns its end into the ExitReport event, and closes it on request.
 */
#include "Notes.h"

#include "ReportCreationController.h"

namespace plom {

void Notes::CreateReportingScreen() {
  _log->LogInfo("FSM ACTION Create reporting screen.");
  _reportCreationController = &OpenScreen<ReportCreationController>(&BuildReportCreation, "Note");
  TriggerEventWhen(_reportCreationController->ReportingFinished, MainSceneEvent::ExitReport);
  // Comes last, so that ReportingFinished already has its listener when the screen starts.
  _reportCreationController->Init(&SingletonOf<ICursorState>());
}

void Notes::DestroyReportingScreen() {
  _log->LogInfo("FSM ACTION Destroy creating screen.");
  CloseScreen(_reportCreationController);
}

}  // namespace plom
