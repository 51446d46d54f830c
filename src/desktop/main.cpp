// plom: the application on the simulated phone.
#include "AppSettings.h"
#include "Application.h"
#include "LogentriesLog.h"
#include "Runner.h"

int main(int argumentCount, char** arguments) {
  const int result = plom::RunOnPhone(argumentCount, arguments, [](const plom::RunnerOptions& options) {
    if (!options.Server.empty()) plom::AppSettings::Instance().MoveToServer(options.Server);
    plom::BuildApplication();
  });
  plom::LogentriesLog::StopSending();
  return result;
}
