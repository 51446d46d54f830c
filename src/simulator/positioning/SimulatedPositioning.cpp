/*
 * Builds the simulated positioning devices from the scenario's lines and offers them to the
 * application as its current positioning. The constructor creates the devices, each receiver with
 * its own SensorModel on the shared walk. Install() then makes them current, and Update() must run
 * repeatedly to drive the receivers that are connected by Bluetooth, directly or as an accessory.
 * AddTo() does all of this for a phone.
 */
#include "SimulatedPositioning.h"

#include "Positioning.h"

namespace plom {
namespace {

// Each line names a receiver first, so its traits start at argument 1. The order of the lines is
// kept, and without such lines the result is empty.
std::vector<SimulatedReceiver> ReadReceivers(const Scenario& scenario, const std::shared_ptr<const SimulatedWalk>& walk,
                                             const SensorModel::AntennaOffset& antennaOffset, const char* command) {
  std::vector<SimulatedReceiver> receivers;
  for (const FileLine& line : scenario.FindLines(command))
    receivers.push_back({line.Text(0, "the receiver's name"),
                         SensorModel(walk, scenario, command, SensorModel::ReadTraits(line, 1), antennaOffset)});
  return receivers;
}

}  // namespace

SimulatedPositioning::SimulatedPositioning(const Scenario& scenario, std::shared_ptr<const SimulatedWalk> walk,
                                           std::shared_ptr<IPermissions> permissions,
                                           const SensorModel::AntennaOffset& antennaOffset) {
  // The last line wins if there are several. Without one, the location service still exists, with
  // the defaults of Traits.
  const FileLine* locationLine = scenario.FindLastLine("location");
  const auto traits = locationLine ? SensorModel::ReadTraits(*locationLine, 0) : SensorModel::Traits();
  _locationService = std::make_shared<SimulatedLocationService>(SensorModel(walk, scenario, "location", traits),
                                                                std::move(permissions));
  const FileLine* compassLine = scenario.FindLastLine("compass");
  // The compass receives the location service, which must therefore be created before it. Without
  // a compass line, its noise and error are both 0.
  _compass = std::make_shared<SimulatedCompass>(
      walk, _locationService, compassLine ? compassLine->NumberArgument(0, "degrees of noise") : 0,
      compassLine ? compassLine->NumberArgumentOr(1, 0, "degrees of error") : 0);
  // Only the last of these receivers is used. Without one, no location manager is created, whereas
  // the three devices below are created even with an empty list.
  auto companionReceivers = ReadReceivers(scenario, walk, antennaOffset, "extras");
  if (!companionReceivers.empty())
    _locationManager =
        std::make_shared<SimulatedLocationManager>(companionReceivers.back().Model, companionReceivers.back().Name);
  _bluetooth = std::make_shared<SimulatedBluetooth>(ReadReceivers(scenario, walk, antennaOffset, "gnss"));
  _directBridge = std::make_shared<SimulatedDirectBridge>(ReadReceivers(scenario, walk, antennaOffset, "direct"));
  _accessory = std::make_shared<SimulatedAccessory>(ReadReceivers(scenario, walk, antennaOffset, "accessory"));
}

void SimulatedPositioning::Install() const {
  SetCurrentPositioning({.LocationService = _locationService,
                         .Compass = _compass,
                         .LocationManager = _locationManager,
                         .Bluetooth = _bluetooth,
                         .GnssDirectBridge = _directBridge,
                         .Accessory = _accessory});
}

// The location service, the compass and the location manager are not updated here.
void SimulatedPositioning::Update() {
  _bluetooth->Update();
  _directBridge->Update();
  _accessory->Update();
}

void SimulatedPositioning::AddTo(SimulatedPhone& phone, const SensorModel::AntennaOffset& antennaOffset) {
  const auto positioning =
      std::make_shared<SimulatedPositioning>(phone.SiteScenario, phone.Walk, phone.Permissions, antennaOffset);
  positioning->Install();
  // The stored function shares ownership, so the devices live at least as long as the phone keeps
  // it.
  phone.SensorUpdates.push_back([positioning] { positioning->Update(); });
}

}  // namespace plom
