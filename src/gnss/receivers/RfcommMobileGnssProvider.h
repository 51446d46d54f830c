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

// Error statistics with their sentence: for each kind of fix the newest ones, good for ten seconds. Under trees a
// receiver changes between two kinds again and again, and may tell them behind the fix.
class GstBuffer {
 public:
  struct Statistics {
    GnssGst Value;
    std::string Sentence;
    Moment ReceivedAt;
  };

  // None counts for the next fix, whose kind is not known yet. Empty ones take the place of what was told before.
  void Set(Statistics statistics, std::optional<GnssFixQuality> kind);
  void OnFix(GnssFixQuality kind);
  // Of the last fix's kind.
  bool IsValid() const;
  GnssGst Value() const { return IsValid() ? _newest.at(_kind).Value : GnssGst(); }
  std::string Raw() const { return IsValid() ? _newest.at(_kind).Sentence : std::string(); }

 private:
  std::map<GnssFixQuality, Statistics> _newest;
  std::optional<Statistics> _ofNextFix;
  GnssFixQuality _kind{};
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
