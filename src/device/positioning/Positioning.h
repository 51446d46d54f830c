// What the phone knows of places: one record of interfaces, given at start beside the rest of the phone. What a phone
// lacks is none.
#pragma once

#include <memory>

namespace plom {

class ILocationService;
class ICompass;
class ILocationManager;
class IBluetoothSerial;
class IGnssDirectBridge;
class IExternalAccessory;

struct Positioning {
  std::shared_ptr<ILocationService> LocationService;
  std::shared_ptr<ICompass> Compass;
  std::shared_ptr<ILocationManager> LocationManager;
  std::shared_ptr<IBluetoothSerial> Bluetooth;
  std::shared_ptr<IGnssDirectBridge> DirectBridge;
  std::shared_ptr<IExternalAccessory> Accessory;
};

// Everything none before it was given.
Positioning& CurrentPositioning();
void SetCurrentPositioning(Positioning positioning);

}  // namespace plom
