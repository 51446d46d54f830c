// All parts of the simulated phone. A script or a window plays the world around it.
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

  // Becomes the phone that the application sees.
  void Install(bool hasSpeaker);
  // Once a frame, before anything else.
  void Update();
  // Further sensors, which are updated with the phone.
  std::vector<std::function<void()>> Sensors;

  const Scenario Site;
  const std::shared_ptr<PhoneClock> Time;
  const std::shared_ptr<SimulatedWalk> Walk;
  const std::shared_ptr<SimulatedPermissions> Permissions;
  const std::shared_ptr<SimulatedCredential> Credential;
  const std::shared_ptr<SimulatedSystem> System;
  const std::shared_ptr<SimulatedLinks> Links;
  const std::shared_ptr<SimulatedScreen> Screen;
  const std::shared_ptr<SimulatedTouches> Touches;
  const std::shared_ptr<SimulatedAr> Ar;
  const std::shared_ptr<Street> CameraFeed;
};

}  // namespace plom
