// Requests the list of devices from a plug-in. The plug-in reports the devices one by one, but not the end of the list.
// So the result contains the devices of the first two seconds.
#pragma once

#include "CallbackGate.h"
#include "ExpectCallbacks.h"
#include "IGnssProvider.h"
#include "ILog.h"
#include "OneShotTimer.h"

namespace plom {

class DeviceSearch {
 public:
  // Log messages for the start and the end of the search, and for each device, with its id and name.
  struct LogTexts {
    std::string_view Started, Ended, Found;
  };
  DeviceSearch(LogPtr log, const LogTexts& texts) : _log(std::move(log)), _logTexts(texts) {}

  // Calls request(onDevice, onError). Both callbacks may be called on any thread. An exception counts as an error, too.
  template <class Request>
  void Begin(const GnssDevicesCallback& successCallback, const GnssErrorCallback& errorCallback,
             const Request& request) {
    constexpr double TIMEOUT_SECONDS = 2;
    ExpectCallbacks(successCallback, errorCallback);
    const auto addDevice = [this](const std::string& id, const std::string& name) {
      _log->LogInfoFormat(_logTexts.Found, id, name);
      _foundDevices.push_back({id, name});
    };
    const auto reportError = [this, errorCallback](const std::string& error) {
      _log->LogInfoFormat("Get devices failed: {0}", error);
      _searchTimeout.Stop();
      errorCallback(ErrorReason(error));
    };
    _foundDevices.clear();
    _log->LogInfo(_logTexts.Started);
    _searchTimeout.Start(TIMEOUT_SECONDS, [this, successCallback, errorCallback] {
      _log->LogInfo(_logTexts.Ended);
      const bool hasOnlyPlaceholder =
          _foundDevices.size() == 1 && _foundDevices[0].Id == "noAddress" && _foundDevices[0].Name == "noName";
      _foundDevices.empty() || hasOnlyPlaceholder ? errorCallback(ErrorReason("No paired devices!"))
                                                  : successCallback(_foundDevices);
    });
    try {
      request(_callbackGate.WrapForMainThread(addDevice), _callbackGate.WrapForMainThread(reportError));
    } catch (const std::exception& error) {
      reportError(error.what());
    }
  }

  void Stop() {
    _searchTimeout.Stop();
    _callbackGate.Close();
  }

 private:
  const LogPtr _log;
  const LogTexts _logTexts;
  CallbackGate _callbackGate;
  OneShotTimer _searchTimeout;
  std::vector<GnssDeviceInfo> _foundDevices;
};

}  // namespace plom
