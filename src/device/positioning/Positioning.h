// The phone's interfaces for positions and receivers, set at start like Phone. An interface is null if the phone does
// not have it.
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
  std::shared_ptr<IGnssDirectBridge> GnssDirectBridge;
  std::shared_ptr<IExternalAccessory> Accessory;
};

// All interfaces are null before SetCurrentPositioning is called.
Positioning& CurrentPositioning();
void SetCurrentPositioning(Positioning positioning);

}  // namespace plom
