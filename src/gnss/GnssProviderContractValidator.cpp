#include "GnssProviderContractValidator.h"

#include <cmath>
#include <exception>

#include "GeoCoordinate.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

// An std::invalid_argument is the caller's fault, and is passed on. Any other exception is the provider's fault.
template <class Operation>
void CallProvider(const char* brokenRule, Operation operation) {
  try {
    operation();
  } catch (const std::invalid_argument&) {
    throw;
  } catch (...) {
    std::throw_with_nested(std::runtime_error(brokenRule));
  }
}

GnssData InvalidUnlessOnEarth(const GnssData& data) {
  const bool isOnEarth = std::abs(data.Latitude) <= GeoCoordinate::MAX_LATITUDE &&
                         std::abs(data.Longitude) <= GeoCoordinate::MAX_LONGITUDE;
  return isOnEarth ? data : GnssData::InvalidData(0, 0);
}

}  // namespace

GnssProviderContractValidator::GnssProviderContractValidator(std::unique_ptr<IGnssProvider> provider)
    : _provider(std::move(provider)) {
  ThrowIfEmpty(_provider, "provider");
}

template <class Callback>
Callback GnssProviderContractValidator::CallOnce(const std::shared_ptr<bool>& wasCalled, Callback callback) const {
  if (!callback) return callback;  // if it is missing, the provider throws std::invalid_argument
  return _gate.Pass([wasCalled, callback = std::move(callback)](const auto&... arguments) {
    if (!std::exchange(*wasCalled, true)) callback(arguments...);
  });
}

void GnssProviderContractValidator::GetGnssDevicesAsync(const std::string& deviceNamePattern,
                                                        GnssDevicesCallback successCallback,
                                                        GnssErrorCallback errorCallback) {
  const auto hasEnded = std::make_shared<bool>(false);
  CallProvider("GetGnssDevicesAsync shouldn't throw any exceptions except ArgumentException/ArgumentNullException",
               [&] {
                 _provider->GetGnssDevicesAsync(deviceNamePattern, CallOnce(hasEnded, std::move(successCallback)),
                                                CallOnce(hasEnded, std::move(errorCallback)));
               });
}

void GnssProviderContractValidator::StartListenDeviceAsync(const std::string& deviceId,
                                                           GnssConnectedCallback successCallback,
                                                           GnssErrorCallback errorCallback,
                                                           GnssDataCallback dataReceivedCallback) {
  const auto isConnected = std::make_shared<bool>(false), hasFailed = std::make_shared<bool>(false);
  if (dataReceivedCallback)
    dataReceivedCallback = _gate.Pass(
        [callback = std::move(dataReceivedCallback)](const GnssData& data) { callback(InvalidUnlessOnEarth(data)); });
  CallProvider("StartListenDeviceAsync shouldn't throw any exceptions except ArgumentException/ArgumentNullException",
               [&] {
                 _provider->StartListenDeviceAsync(deviceId, CallOnce(isConnected, std::move(successCallback)),
                                                   CallOnce(hasFailed, std::move(errorCallback)),
                                                   std::move(dataReceivedCallback));
               });
}

void GnssProviderContractValidator::StopListenDevice() {
  _gate.Close();
  try {
    _provider->StopListenDevice();
  } catch (...) {
    std::throw_with_nested(std::runtime_error("StopListenDevice shouldn't throw any exceptions"));
  }
}

}  // namespace plom
