// The simulated phone with all its parts. A script or a window controls it and its surroundings.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "PhoneClock.h"
#include "Scenario.h"
#include "SimulatedAr.h"
#include "SimulatedScreen.h"
#include "SimulatedSystem.h"
#include "SimulatedWalk.h"
#include "Street.h"

namespace plom {

struct SimulatedPhone {
  SimulatedPhone(const Scenario& scenario, const std::filesystem::path& dataFolder, std::string startLink,
                 bool hasDisplay);

  // Makes this phone and its clock available to the application, as CurrentPhone() and CurrentClock().
  void Install(bool hasSpeaker);
  // Call it at the start of each frame.
  void Update();
  // Functions that Update() calls once per frame for further sensors.
  std::vector<std::function<void()>> SensorUpdates;

  const Scenario SiteScenario;
  const std::shared_ptr<PhoneClock> Time;
  const std::shared_ptr<SimulatedWalk> Walk;
  const std::shared_ptr<SimulatedPermissions> Permissions;
  const std::shared_ptr<SimulatedCredential> Credential;
  const std::shared_ptr<SimulatedSystem> System;
  const std::shared_ptr<SimulatedLinks> DeepLinks;
  const std::shared_ptr<SimulatedScreen> Screen;
  const std::shared_ptr<SimulatedTouches> Touches;
  const std::shared_ptr<SimulatedAr> Ar;
  const std::shared_ptr<Street> CameraFeed;
};

}  // namespace plom
