// Fixes from receivers that are paired over Bluetooth and send NMEA sentences.
#pragma once

#include <map>
#include <set>

#include "BluetoothLeProxy.h"
#include "CallbackGate.h"
#include "IGnssProvider.h"
#include "ILog.h"
#include "Moment.h"
#include "OneShotTimer.h"

namespace plom {

// Stores the newest error statistics (GST sentences) for each quality of fix. They are valid for ten seconds. The
// qualities are separate, because a receiver under trees may often change between two of them, and may send the
// statistics after the fix.
class GstBuffer {
 public:
  struct ErrorStatistics {
    GnssGst Value;
    std::string Sentence;
    Moment ReceivedAt;
  };

  // Stores the statistics for this quality of fix, or for the next fix if the quality is empty. Empty statistics
  // replace older ones, too.
  void StoreStatistics(ErrorStatistics statistics, std::optional<GnssFixQuality> quality);
  void SetFixQuality(GnssFixQuality quality);  // call it for each new fix
  // True if there are recent statistics for the quality of the last fix. Otherwise, Value() and Raw() are empty.
  bool IsValid() const;
  GnssGst Value() const { return IsValid() ? _newestStatisticsByQuality.at(_lastFixQuality).Value : GnssGst(); }
  std::string Raw() const {
    return IsValid() ? _newestStatisticsByQuality.at(_lastFixQuality).Sentence : std::string();
  }

 private:
  std::map<GnssFixQuality, ErrorStatistics> _newestStatisticsByQuality;
  std::optional<ErrorStatistics> _statisticsForNextFix;
  GnssFixQuality _lastFixQuality{};
};

// Creates a fix from each GGA sentence and the newest other sentences. Without recent statistics, the accuracy is
// estimated from the dilution of precision: GSA sentences have a horizontal and a vertical one, GGA sentences only the
// horizontal one.
class RfcommMobileGnssProvider : public IGnssProvider {
 public:
  RfcommMobileGnssProvider(std::unique_ptr<IBluetoothLeProxy> bluetoothLeProxy, double deviceSearchSeconds);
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
  const double _deviceSearchSeconds;
  CallbackGate _callbackGate;  // the plug-in may call back after the provider is destroyed
  OneShotTimer _deviceSearchTimeout;
  OneShotTimer _connectionTimeout;
  std::vector<GnssDeviceInfo> _pairedDevices;

  GnssGga _gga;
  GnssGsa _gsa;
  GnssVtg _vtg;
  std::string _ggaMessage, _gsaMessage, _vtgMessage;
  GstBuffer _gstBuffer;
  std::set<std::string> _sentenceTypesWithChecksum;  // a sentence of these types without a checksum is cut off
};

}  // namespace plom
