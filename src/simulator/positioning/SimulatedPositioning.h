// All position sensors and receivers of the simulated phone. They measure its true walk. Lines of a scenario:
//
//   location 4 0.5 1              the phone's location service: metres of noise, seconds of delay, positions per second
//   gnss "Rover 7" 0.02 0.15 10   a receiver that is paired over Bluetooth: its name, then the same numbers
//   extras "Model R2" 0.02 0.2 5  a receiver whose companion application reports to the phone's location manager
//   direct "Rover D1" 0.02 0.3 5  a receiver that the direct plug-in connects to
//   accessory "Rover A1" 0.02 0.2 5   a receiver that is attached to the phone
//   gnss "Rover 8" 0.02 0.15 10 no-heights   measures no heights. Or "holds": its position stays the same while it
//                                 does not move. Or "off": no connection is possible
//   compass 3 -2                  degrees of noise, and of a constant error
//   silence gnss 60 75            sends nothing from second 60 to 75 of the walk
//   silence gnss 90 120 off       also loses its connection, and no new one is possible
#pragma once

#include "SimulatedPhone.h"
#include "SimulatedReceivers.h"
#include "SimulatedSensors.h"

namespace plom {

class SimulatedPositioning {
 public:
  // Throws FileLineError for an error in the scenario. antennaOffset returns where the receivers outside the phone are,
  // relative to the phone.
  SimulatedPositioning(const Scenario& scenario, std::shared_ptr<const SimulatedWalk> walk,
                       std::shared_ptr<IPermissions> permissions, const SensorModel::AntennaOffset& antennaOffset = {});

  void Install() const;  // makes these sensors and receivers available to the application
  void Update();         // call it at the start of each frame

  static void AddTo(SimulatedPhone& phone, const SensorModel::AntennaOffset& antennaOffset = {});

 private:
  std::shared_ptr<SimulatedLocationService> _locationService;
  std::shared_ptr<SimulatedCompass> _compass;
  std::shared_ptr<SimulatedLocationManager> _locationManager;
  std::shared_ptr<SimulatedBluetooth> _bluetooth;
  std::shared_ptr<SimulatedDirectBridge> _directBridge;
  std::shared_ptr<SimulatedAccessory> _accessory;
};

}  // namespace plom
