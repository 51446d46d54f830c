// Asks a plug-in for its devices. It names them one by one and does not say when it is done: those named within two
// seconds are the answer.
#pragma once

#include "CallbackGate.h"
#include "ExpectCallbacks.h"
#include "IGnssProvider.h"
#include "ILog.h"
#include "OneShotTimer.h"

namespace plom {

class DeviceSearch {
 public:
  // Lines for the log; the last one takes the device's id and name.
  struct LogTexts {
    std::string_view Begun, Ended, Found;
  };
  DeviceSearch(LogPtr log, const LogTexts& texts) : _log(std::move(log)), _texts(texts) {}

  // Calls ask(onDevice, onError), both for any thread. What it throws is an error, too.
  template <class Question>
  void Begin(const GnssDevicesCallback& successCallback, const GnssErrorCallback& errorCallback, const Question& ask) {
    constexpr double PATIENCE_SECONDS = 2;
    ExpectCallbacks(successCallback, errorCallback);
    const auto add = [this](const std::string& id, const std::string& name) {
      _log->LogInfoFormat(_texts.Found, id, name);
      _devices.push_back({id, name});
    };
    const auto fail = [this, errorCallback](const std::string& error) {
      _log->LogInfoFormat("Get devices failed: {0}", error);
      _patience.Stop();
      errorCallback(ErrorReason(error));
    };
    _devices.clear();
    _log->LogInfo(_texts.Begun);
    _patience.Start(PATIENCE_SECONDS, [this, successCallback, errorCallback] {
      _log->LogInfo(_texts.Ended);
      const bool isNone = _devices.size() == 1 && _devices[0].Id == "noAddress" && _devices[0].Name == "noName";
      _devices.empty() || isNone ? errorCallback(ErrorReason("No paired devices!")) : successCallback(_devices);
    });
    try {
      ask(_gate.PassToMainThread(add), _gate.PassToMainThread(fail));
    } catch (const std::exception& error) {
      fail(error.what());
    }
  }

  void Stop() {
    _patience.Stop();
    _gate.Close();
  }

 private:
  const LogPtr _log;
  const LogTexts _texts;
  CallbackGate _gate;
  OneShotTimer _patience;
  std::vector<GnssDeviceInfo> _devices;
};

}  // namespace plom
