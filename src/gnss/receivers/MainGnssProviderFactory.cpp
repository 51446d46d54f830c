/*
 * Chooses and builds the source of fixes, first by the mode and then, for external receivers, by
 * the provider details. The constructor creates one NativeProxy, which starts the plug-in, and
 * each GnssDirectProvider made later shares it. HasProvider() answers from the same two inputs
 * without building anything, so IsProviderSupported() and the switch in CreateGnssProvider() have
 * to agree.
 */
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

// True if the mode uses an external receiver. Unknown modes, which options from another version may contain, use the
// phone's own receiver.
bool UsesExternalReceiver(GnssMode gnssMode) {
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
  // Comes after all checks, so a constructor that throws for a missing argument has not started
  // the plug-in. A missing bridge does not fail here: NativeProxy accepts null and throws at the
  // first request instead.
  _nativeProxy = std::make_shared<NativeProxy>(CurrentPositioning().GnssDirectBridge);
}

bool MainGnssProviderFactory::HasProvider(GnssMode gnssMode, ExternalGnssProviderDetails providerDetails) const {
  // The details count only for external receivers. With the phone's own receiver the result is
  // true, whatever they say.
  return !UsesExternalReceiver(gnssMode) || IsProviderSupported(providerDetails);
}

std::unique_ptr<IGnssProvider> MainGnssProviderFactory::CreateGnssProvider(GnssMode gnssMode,
                                                                           ExternalGnssProviderDetails providerDetails,
                                                                           Component* host) {
  constexpr float UPDATE_DISTANCE_METRES = 10;
  constexpr double DEVICE_SEARCH_SECONDS = 2;
  WriteLog(LogKind::Info, "Create gnss provider");
  ThrowIfEmpty(host, "host");
  const Positioning& positioning = CurrentPositioning();
  if (!UsesExternalReceiver(gnssMode))
    return std::make_unique<LocationServiceGnssProvider>(positioning.LocationService, UPDATE_DISTANCE_METRES,
                                                         _geoidUndulationDetector, host);
  switch (providerDetails) {
    case ExternalGnssProviderDetails::Bluetooth:
      // Unlike _nativeProxy, the BluetoothLeProxy is created for each provider, which takes
      // ownership of it.
      return std::make_unique<RfcommMobileGnssProvider>(std::make_unique<BluetoothLeProxy>(positioning.Bluetooth),
                                                        DEVICE_SEARCH_SECONDS);
    case ExternalGnssProviderDetails::MockIntegration:
      return std::make_unique<AndroidLocationGnssProvider>(positioning.LocationManager, _geoidUndulationDetector, host);
    case ExternalGnssProviderDetails::GnssDirect:
      return std::make_unique<GnssDirectProvider>(_geoidUndulationDetector, host, _deepLinkTriggeredEvent, _nativeProxy,
                                                  _ntpProvider.Get());
  }
  // Reached by details that have no case above, so the caller gets an exception and not null. A
  // new kind of receiver needs a case here as well as support in IsProviderSupported().
  throw std::runtime_error("No set provider");
}

}  // namespace plom
