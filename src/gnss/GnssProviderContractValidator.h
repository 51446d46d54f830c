// Wraps a provider, so that it fulfils the contract of IGnssProvider: no result is reported twice, no callback is
// called after StopListenDevice(), and a fix outside the Earth's coordinates is invalid.
#pragma once

#include "CallbackGate.h"
#include "IGnssProvider.h"

namespace plom {

class GnssProviderContractValidator : public IGnssProvider {
 public:
  explicit GnssProviderContractValidator(std::unique_ptr<IGnssProvider> provider);

  void GetGnssDevicesAsync(const std::string& deviceNamePattern, GnssDevicesCallback successCallback,
                           GnssErrorCallback errorCallback) override;
  void StartListenDeviceAsync(const std::string& deviceId, GnssConnectedCallback successCallback,
                              GnssErrorCallback errorCallback, GnssDataCallback dataReceivedCallback) override;
  void StopListenDevice() override;

 private:
  template <class Callback>
  Callback LimitToOneCall(const std::shared_ptr<bool>& wasCalled, Callback callback) const;

  const std::unique_ptr<IGnssProvider> _validatedProvider;
  CallbackGate _callbackGate;
};

}  // namespace plom
