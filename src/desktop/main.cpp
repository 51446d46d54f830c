// plom: the application on a simulated phone.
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
  // Large blocks, such as images of the map, are returned to the system when they are freed. Otherwise they would leave
  // gaps in the heap.
  constexpr int LARGE_BLOCK_BYTES = 1 << 20;
  mallopt(M_MMAP_THRESHOLD, LARGE_BLOCK_BYTES);
  mallopt(M_TRIM_THRESHOLD, 4 * LARGE_BLOCK_BYTES);

  const std::string CALIBRATED_SWITCH = "--calibrated";
  const SimulatedTimeServer timeServer;
  const auto buildScene = [&](const RunnerOptions& options) {
    AppSettings& settings = AppSettings::Instance();
    if (!options.ServerUrl.empty()) settings.ReplaceBackendServer(options.ServerUrl);
    settings.NetworkTimeHost = "127.0.0.1";
    settings.NetworkTimePort = timeServer.Port();
    BuildApplication({.IsCalibrationUnattended = std::ranges::count(options.Switches, CALIBRATED_SWITCH) > 0});
  };
  const int exitCode = RunOnPhone(
      argumentCount, arguments,
      {.Purpose = "The application on a simulated phone, in a window or controlled by a script.",
       .Switches = {{CALIBRATED_SWITCH, "no calibration screen: the first position and the compass are used instead"}},
       .BuildScene = buildScene,
       .AddSensors = [](SimulatedPhone& phone) { SimulatedPositioning::AddTo(phone, &AntennaOffset); },
       .ScriptCommands = {ExpectTruthCommand(), ExpectDepthCommand()}});
  LogentriesLog::StopSending();
  return exitCode;
}
