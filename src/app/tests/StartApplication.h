// The whole application on the simulated phone and a virtual clock: tests, random days and benchmarks begin so.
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
  std::filesystem::path Site = ResourceFolder().parent_path() / "scenarios/site.scenario";  // the street and the walk
  std::filesystem::path Data;                                                               // the phone's own folder
  std::string Link;  // that the application is started by, or none
  SensorModel::Antenna Antenna;
  bool IsCalibrationUnattended = true;
};

// Everything that is asked from now on goes there.
inline void UseOrganisation(const DemoServer& server, const SimulatedTimeServer& timeServer) {
  AppSettings& settings = AppSettings::Instance();
  settings.ReplaceBackendServer(server.Url());
  settings.NetworkTimeHost = "127.0.0.1";
  settings.NetworkTimePort = timeServer.Port();
  LoadLocalisation(ResourceFolder() / "Localisation");
  SetScreenSize(540, 1140);
}

// On a phone that takes the place of the one before.
inline void StartApplication(TestRig& rig, std::unique_ptr<SimulatedPhone>& phone, const PhoneSetup& setup) {
  phone = std::make_unique<SimulatedPhone>(Scenario(setup.Site), setup.Data, setup.Link, false);
  SimulatedPositioning::AddTo(*phone, setup.Antenna);
  phone->Install(false);
  ResetLastTap();
  rig.TheEngine().SetFrameHandlers({.ReadPhone = [&phone] { phone->Update(); }, .HandleInput = HandleTouches});
  BuildApplication({.IsCalibrationUnattended = setup.IsCalibrationUnattended});
}

}  // namespace plom
