// Starts the complete application on a simulated phone with a virtual clock, for tests and benchmarks.
#pragma once

#include "AppSettings.h"
#include "Application.h"
#include "DemoServer.h"
#include "Gestures.h"
#include "Graphics.h"
#include "Localisation.h"
#include "SimulatedPhone.h"
#include "SimulatedPositioning.h"
#include "SimulatedTimeServer.h"
#include "TestRig.h"

namespace plom {

struct PhoneSetup {
  // Path of the scenario, which describes the street, the sensors and the walk.
  std::filesystem::path ScenarioPath = ResourceFolder().parent_path() / "scenarios/site.scenario";
  std::filesystem::path DataFolder;          // folder for the files that the phone stores
  std::string StartLink;                     // opens the application; empty: it starts without a link
  SensorModel::AntennaOffset AntennaOffset;  // returns the position of the receivers' antenna relative to the phone
  bool IsCalibrationUnattended = true;       // calibrates without the calibration screens
};

// Makes the application use these servers. Also loads the application's localised texts and sets the screen size.
inline void PrepareApplication(const DemoServer& server, const SimulatedTimeServer& timeServer) {
  AppSettings& settings = AppSettings::Instance();
  settings.ReplaceBackendServer(server.Url());
  settings.NetworkTimeHost = "127.0.0.1";
  settings.NetworkTimePort = timeServer.Port();
  LoadLocalisation(ResourceFolder() / "Localisation");
  SetScreenSize(540, 1140);
}

// Creates a new phone in `phone`, and builds the application on it.
inline void StartApplication(TestRig& rig, std::unique_ptr<SimulatedPhone>& phone, const PhoneSetup& setup) {
  phone = std::make_unique<SimulatedPhone>(Scenario(setup.ScenarioPath), setup.DataFolder, setup.StartLink, false);
  SimulatedPositioning::AddTo(*phone, setup.AntennaOffset);
  phone->Install(false);
  ResetLastTap();
  rig.TheEngine().SetFrameHandlers({.ReadPhone = [&phone] { phone->Update(); }, .HandleInput = HandleTouches});
  BuildApplication({.IsCalibrationUnattended = setup.IsCalibrationUnattended});
}

}  // namespace plom
