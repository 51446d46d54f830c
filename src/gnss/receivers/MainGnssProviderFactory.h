// Creates the provider for the source that the user has chosen.
#pragma once

#include "BaseApplicationOptionsManager.h"
#include "GnssBridgeMessagesDispatcher.h"
#include "IGeoidUndulationDetector.h"
#include "IGnssProvider.h"
#include "INtpProvider.h"
#include "NativeProxy.h"
#include "TypedEvents.h"

namespace plom {

// Starts the direct plug-in once, for all providers that use it. If the plug-in is missing, only these providers fail.
// The event and the INtpProvider must outlive the factory and its providers.
class MainGnssProviderFactory : public IGnssProviderFactory {
 public:
  // The event delivers deep links for GnssDirectProvider. The options manager and the dispatcher are not used yet: they
  // are meant for receivers that are shared over the relay.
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
