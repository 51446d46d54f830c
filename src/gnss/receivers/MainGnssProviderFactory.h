// Which source of positions serves which choice of the user.
#pragma once

#include "BaseApplicationOptionsManager.h"
#include "GnssBridgeMessagesDispatcher.h"
#include "IGeoidUndulationDetector.h"
#include "IGnssProvider.h"
#include "INtpProvider.h"
#include "NativeProxy.h"
#include "TypedEvents.h"

namespace plom {

// Starts the direct plug-in, once; without one only that choice fails. Everything handed over outlives the factory.
class MainGnssProviderFactory : public IGnssProviderFactory {
 public:
  // The event brings the links of the direct plug-in. The options and the dispatcher belong to
  // receivers that are shared over the relay.
  MainGnssProviderFactory(std::shared_ptr<IGeoidUndulationDetector> geoidUndulationDetector,
                          StringEvent* deepLinkTriggeredEvent,
                          std::shared_ptr<BaseApplicationOptionsManager> applicationOptionsManager,
                          INtpProvider* ntpProvider, std::shared_ptr<IMessageDispatcher> gnssBridgeMessagesDispatcher);

  std::unique_ptr<IGnssProvider> CreateGnssProvider(GnssMode gnssMode, ExternalGnssProviderDetails providerDetails,
                                                    Component* host) override;
  bool HasProvider(GnssMode gnssMode, ExternalGnssProviderDetails providerDetails) const override;

 private:
  const std::shared_ptr<IGeoidUndulationDetector> _geoidUndulationDetector;
  StringEvent* const _deepLinkTriggeredEvent;
  const Ref<INtpProvider> _ntpProvider;
  std::shared_ptr<INativeProxy> _nativeProxy;
};

}  // namespace plom
