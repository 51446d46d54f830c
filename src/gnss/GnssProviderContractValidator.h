// Makes any provider fulfil the contract of IGnssProvider: one outcome for each request, no callbacks after
// StopListenDevice(), and no valid fix outside the Earth's coordinates.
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
  Callback CallOnce(const std::shared_ptr<bool>& wasCalled, Callback callback) const;

  const std::unique_ptr<IGnssProvider> _provider;
  CallbackGate _gate;
};

}  // namespace plom
