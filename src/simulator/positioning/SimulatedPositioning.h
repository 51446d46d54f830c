// Everything that tells the simulated phone where it is, from the one true walk. Lines of a scenario:
//
//   location 4 0.5 1              the phone's own service: metres of noise, seconds of delay, readings a second
//   gnss "Rover 7" 0.02 0.15 10   the same of a receiver paired over Bluetooth, behind its name
//   extras "Model R2" 0.02 0.2 5  … of one whose companion application feeds the phone's location manager
//   direct "Rover D1" 0.02 0.3 5  … of one that the direct plug-in talks to
//   accessory "Rover A1" 0.02 0.2 5   … of one that is attached to the phone
//   gnss "Rover 8" 0.02 0.15 10 no-heights   … that tells no heights; or holds: its place stands still while it does;
//                                 or off: it cannot be connected to
//   compass 3 -2                  degrees of noise, and of a lasting error
//   silence gnss 60 75            from second to second of the walk it sends nothing
//   silence gnss 90 120 off       … loses its link, and cannot be connected to
#pragma once

#include "SimulatedPhone.h"
#include "SimulatedReceivers.h"
#include "SimulatedSensors.h"

namespace plom {

class SimulatedPositioning {
 public:
  // FileLineError for a mistake in the scenario. Receivers outside the phone sit where the antenna is.
  SimulatedPositioning(const Scenario& scenario, std::shared_ptr<const SimulatedWalk> walk,
                       std::shared_ptr<IPermissions> permissions, const SensorModel::Antenna& antenna = {});

  void Install() const;  // becomes what the application sees
  void Update();         // once a frame, before anything else

  static void AddTo(SimulatedPhone& phone, const SensorModel::Antenna& antenna = {});

 private:
  std::shared_ptr<SimulatedLocationService> _locationService;
  std::shared_ptr<SimulatedCompass> _compass;
  std::shared_ptr<SimulatedLocationManager> _locationManager;
  std::shared_ptr<SimulatedBluetooth> _bluetooth;
  std::shared_ptr<SimulatedDirectBridge> _directBridge;
  std::shared_ptr<SimulatedAccessory> _accessory;
};

}  // namespace plom
