#include "GnssProviderContractValidator.h"

#include <cmath>
#include <exception>

#include "GeoCoordinate.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

// What a caller did wrong passes; anything else is the provider's own fault.
template <class Operation>
void Call(const char* brokenRule, Operation operation) {
  try {
    operation();
  } catch (const std::invalid_argument&) {
    throw;
  } catch (...) {
    std::throw_with_nested(std::runtime_error(brokenRule));
  }
}

GnssData OnEarth(const GnssData& data) {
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
Callback GnssProviderContractValidator::Once(const std::shared_ptr<bool>& isAnswered, Callback callback) const {
  if (!callback) return callback;  // the provider says which one is missing
  return _gate.Pass([isAnswered, callback = std::move(callback)](const auto&... arguments) {
    if (!std::exchange(*isAnswered, true)) callback(arguments...);
  });
}

void GnssProviderContractValidator::GetGnssDevicesAsync(const std::string& deviceNamePattern,
                                                        GnssDevicesCallback successCallback,
                                                        GnssErrorCallback errorCallback) {
  const auto isAnswered = std::make_shared<bool>(false);
  Call("GetGnssDevicesAsync shouldn't throw any exceptions except ArgumentException/ArgumentNullException", [&] {
    _provider->GetGnssDevicesAsync(deviceNamePattern, Once(isAnswered, std::move(successCallback)),
                                   Once(isAnswered, std::move(errorCallback)));
  });
}

void GnssProviderContractValidator::StartListenDeviceAsync(const std::string& deviceId,
                                                           GnssConnectedCallback successCallback,
                                                           GnssErrorCallback errorCallback,
                                                           GnssDataCallback dataReceivedCallback) {
  const auto isConnected = std::make_shared<bool>(false), hasFailed = std::make_shared<bool>(false);
  if (dataReceivedCallback)
    dataReceivedCallback =
        _gate.Pass([callback = std::move(dataReceivedCallback)](const GnssData& data) { callback(OnEarth(data)); });
  Call("StartListenDeviceAsync shouldn't throw any exceptions except ArgumentException/ArgumentNullException", [&] {
    _provider->StartListenDeviceAsync(deviceId, Once(isConnected, std::move(successCallback)),
                                      Once(hasFailed, std::move(errorCallback)), std::move(dataReceivedCallback));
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
