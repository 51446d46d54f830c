#include "MainGnssProviderFactory.h"

#include "AndroidLocationGnssProvider.h"
#include "BluetoothLeProxy.h"
#include "EngineLog.h"
#include "GnssDirectProvider.h"
#include "LocationServiceGnssProvider.h"
#include "Positioning.h"
#include "RfcommMobileGnssProvider.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

// False for unknown modes, which options from another version may contain: the phone's own receiver is used for them.
bool IsExternal(GnssMode gnssMode) {
  return gnssMode == GnssMode::ExternalWithPrecissionDetection || gnssMode == GnssMode::ExternalOnly;
}

}  // namespace

MainGnssProviderFactory::MainGnssProviderFactory(
    std::shared_ptr<IGeoidUndulationDetector> geoidUndulationDetector, StringEvent* deepLinkTriggeredEvent,
    std::shared_ptr<BaseApplicationOptionsManager> applicationOptionsManager, INtpProvider* ntpProvider,
    std::shared_ptr<IMessageDispatcher> gnssBridgeMessagesDispatcher)
    : _geoidUndulationDetector(std::move(geoidUndulationDetector)),
      _deepLinkTriggeredEvent(deepLinkTriggeredEvent),
      _ntpProvider(ntpProvider) {
  ThrowIfEmpty(_geoidUndulationDetector, "geoidUndulationDetector");
  ThrowIfEmpty(deepLinkTriggeredEvent, "deepLinkTriggeredEvent");
  ThrowIfEmpty(applicationOptionsManager, "applicationOptionsManager");
  ThrowIfEmpty(ntpProvider, "ntpProvider");
  ThrowIfEmpty(gnssBridgeMessagesDispatcher, "gnssBridgeMessagesDispatcher");
  _nativeProxy = std::make_shared<NativeProxy>(CurrentPositioning().DirectBridge);
}

bool MainGnssProviderFactory::HasProvider(GnssMode gnssMode, ExternalGnssProviderDetails providerDetails) const {
  return !IsExternal(gnssMode) || IsSupported(providerDetails);
}

std::unique_ptr<IGnssProvider> MainGnssProviderFactory::CreateGnssProvider(GnssMode gnssMode,
                                                                           ExternalGnssProviderDetails providerDetails,
                                                                           Component* host) {
  constexpr float UPDATE_DISTANCE = 10;   // metres
  constexpr double WAIT_FOR_DEVICES = 2;  // seconds
  WriteLog(LogKind::Info, "Create gnss provider");
  ThrowIfEmpty(host, "host");
  const Positioning& phone = CurrentPositioning();
  if (!IsExternal(gnssMode))
    return std::make_unique<LocationServiceGnssProvider>(phone.LocationService, UPDATE_DISTANCE,
                                                         _geoidUndulationDetector, host);
  switch (providerDetails) {
    case ExternalGnssProviderDetails::Bluetooth:
      return std::make_unique<RfcommMobileGnssProvider>(std::make_unique<BluetoothLeProxy>(phone.Bluetooth),
                                                        WAIT_FOR_DEVICES);
    case ExternalGnssProviderDetails::MockIntegration:
      return std::make_unique<AndroidLocationGnssProvider>(phone.LocationManager, _geoidUndulationDetector, host);
    case ExternalGnssProviderDetails::GnssDirect:
      return std::make_unique<GnssDirectProvider>(_geoidUndulationDetector, host, _deepLinkTriggeredEvent, _nativeProxy,
                                                  _ntpProvider.Get());
  }
  throw std::runtime_error("No set provider");
}

}  // namespace plom
