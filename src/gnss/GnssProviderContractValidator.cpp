#include "GnssProviderContractValidator.h"

#include <cmath>
#include <exception>

#include "GeoCoordinate.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

// Calls the provider. Passes on std::invalid_argument, which is the caller's fault. Replaces all other exceptions by a
// std::runtime_error with errorText.
template <class Operation>
void CallAndWrapExceptions(const char* errorText, Operation operation) {
  try {
    operation();
  } catch (const std::invalid_argument&) {
    throw;
  } catch (...) {
    std::throw_with_nested(std::runtime_error(errorText));
  }
}

GnssData InvalidUnlessOnEarth(const GnssData& data) {
  const bool isOnEarth = std::abs(data.Latitude) <= GeoCoordinate::MAX_LATITUDE &&
                         std::abs(data.Longitude) <= GeoCoordinate::MAX_LONGITUDE;
  return isOnEarth ? data : GnssData::InvalidData(0, 0);
}

}  // namespace

GnssProviderContractValidator::GnssProviderContractValidator(std::unique_ptr<IGnssProvider> provider)
    : _validatedProvider(std::move(provider)) {
  ThrowIfEmpty(_validatedProvider, "provider");
}

template <class Callback>
Callback GnssProviderContractValidator::LimitToOneCall(const std::shared_ptr<bool>& wasCalled,
                                                       Callback callback) const {
  if (!callback) return callback;  // the provider throws std::invalid_argument for a missing callback
  return _callbackGate.Wrap([wasCalled, callback = std::move(callback)](const auto&... arguments) {
    if (!std::exchange(*wasCalled, true)) callback(arguments...);
  });
}

void GnssProviderContractValidator::GetGnssDevicesAsync(const std::string& deviceNamePattern,
                                                        GnssDevicesCallback successCallback,
                                                        GnssErrorCallback errorCallback) {
  const auto isRequestFinished = std::make_shared<bool>(false);
  CallAndWrapExceptions(
      "GetGnssDevicesAsync shouldn't throw any exceptions except ArgumentException/ArgumentNullException", [&] {
        _validatedProvider->GetGnssDevicesAsync(deviceNamePattern,
                                                LimitToOneCall(isRequestFinished, std::move(successCallback)),
                                                LimitToOneCall(isRequestFinished, std::move(errorCallback)));
      });
}

void GnssProviderContractValidator::StartListenDeviceAsync(const std::string& deviceId,
                                                           GnssConnectedCallback successCallback,
                                                           GnssErrorCallback errorCallback,
                                                           GnssDataCallback dataReceivedCallback) {
  const auto isSuccessReported = std::make_shared<bool>(false), isErrorReported = std::make_shared<bool>(false);
  if (dataReceivedCallback)
    dataReceivedCallback = _callbackGate.Wrap(
        [callback = std::move(dataReceivedCallback)](const GnssData& data) { callback(InvalidUnlessOnEarth(data)); });
  CallAndWrapExceptions(
      "StartListenDeviceAsync shouldn't throw any exceptions except ArgumentException/ArgumentNullException", [&] {
        _validatedProvider->StartListenDeviceAsync(
            deviceId, LimitToOneCall(isSuccessReported, std::move(successCallback)),
            LimitToOneCall(isErrorReported, std::move(errorCallback)), std::move(dataReceivedCallback));
      });
}

void GnssProviderContractValidator::StopListenDevice() {
  _callbackGate.Close();
  try {
    _validatedProvider->StopListenDevice();
  } catch (...) {
    std::throw_with_nested(std::runtime_error("StopListenDevice shouldn't throw any exceptions"));
  }
}

}  // namespace plom
