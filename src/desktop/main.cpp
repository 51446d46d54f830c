// plom: the application on the simulated phone.
#include <malloc.h>

#include "AppSettings.h"
#include "Application.h"
#include "LogentriesLog.h"
#include "Runner.h"
#include "SimulatedPositioning.h"
#include "SimulatedTimeServer.h"
#include "Truth.h"

int main(int argumentCount, char** arguments) {
  using namespace plom;
  // The map's pictures go back to the system when they are freed; kept among smaller things they would leave holes.
  constexpr int PICTURE_BYTES = 1 << 20;
  mallopt(M_MMAP_THRESHOLD, PICTURE_BYTES);
  mallopt(M_TRIM_THRESHOLD, 4 * PICTURE_BYTES);

  const std::string CALIBRATED = "--calibrated";
  const SimulatedTimeServer timeServer;
  const auto buildScene = [&](const RunnerOptions& options) {
    AppSettings& settings = AppSettings::Instance();
    if (!options.Server.empty()) settings.ReplaceBackendServer(options.Server);
    settings.NetworkTimeHost = "127.0.0.1";
    settings.NetworkTimePort = timeServer.Port();
    BuildApplication({.IsCalibrationUnattended = std::ranges::count(options.Switches, CALIBRATED) > 0});
  };
  const int result = RunOnPhone(
      argumentCount, arguments,
      {.Purpose = "The application on a simulated phone, in a window or played by a script.",
       .Switches = {{CALIBRATED, "asks for no calibration: the first position and the compass place the scene"}},
       .BuildScene = buildScene,
       .AddSensors = [](SimulatedPhone& phone) { SimulatedPositioning::AddTo(phone, &AntennaOffset); },
       .Commands = {ExpectTruth(), ExpectDepth()}});
  LogentriesLog::StopSending();
  return result;
}
