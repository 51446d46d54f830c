// Fixes from receivers that are paired over Bluetooth and send NMEA sentences.
#pragma once

#include <set>

#include "BluetoothLeProxy.h"
#include "CallbackGate.h"
#include "IGnssProvider.h"
#include "ILog.h"
#include "OneShotTimer.h"

namespace plom {

// Error statistics with their sentence, good for ten seconds and for the kind of fix that they were told with.
class GstBuffer {
 public:
  void Set(const GnssGst& value, std::string_view sentence,
           std::optional<GnssFixQuality> kind);  // none: of the next fix
  void HearFix(GnssFixQuality kind);
  void Clear() { *this = {}; }
  bool IsValid() const;
  GnssGst Value() const { return IsValid() ? _value : GnssGst(); }
  std::string Raw() const { return IsValid() ? _raw : std::string(); }

 private:
  GnssGst _value;
  std::string _raw;
  double _receivedAt = -std::numeric_limits<double>::infinity();  // monotonic seconds
  std::optional<GnssFixQuality> _kind, _lastHeard;
};

// Each GGA sentence makes a fix, with the newest of the other sentences. Without fresh statistics the accuracies are
// estimated from the dilution of precision, which GSA sentences tell for both directions and GGA for the horizontal.
class RfcommMobileGnssProvider : public IGnssProvider {
 public:
  RfcommMobileGnssProvider(std::unique_ptr<IBluetoothLeProxy> bluetoothLeProxy, double waitForDevicesSeconds);
  ~RfcommMobileGnssProvider() override { StopListenDevice(); }

  void GetGnssDevicesAsync(const std::string& deviceNamePattern, GnssDevicesCallback successCallback,
                           GnssErrorCallback errorCallback) override;
  void StartListenDeviceAsync(const std::string& deviceId, GnssConnectedCallback successCallback,
                              GnssErrorCallback errorCallback, GnssDataCallback dataReceivedCallback) override;
  void StopListenDevice() override;

 private:
  void HandleMessage(std::string_view message, const GnssDataCallback& dataReceivedCallback);
  std::optional<GnssData> HandleSentence(std::string_view sentence);
  GnssData BuildFix() const;

  const LogPtr _log;
  const std::unique_ptr<IBluetoothLeProxy> _bluetoothLeProxy;
  const double _waitForDevicesSeconds;
  CallbackGate _gate;  // the plug-in may still answer when the provider is gone
  OneShotTimer _waitForDevices;
  OneShotTimer _connectionTimeout;
  std::vector<GnssDeviceInfo> _pairedDevices;

  GnssGga _gga;
  GnssGsa _gsa;
  GnssVtg _vtg;
  std::string _ggaMessage, _gsaMessage, _vtgMessage;
  GstBuffer _gstBuffer;
  std::set<std::string> _typesWithChecksum;  // a later sentence of such a type that has none is cut off
};

}  // namespace plom
