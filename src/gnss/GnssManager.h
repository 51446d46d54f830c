// Keeps one source of fixes connected, checks its data, and provides the newest fix.
#pragma once

#include <limits>

#include "Component.h"
#include "FailureLogThrottle.h"
#include "IGnssManager.h"
#include "INotificationManager.h"
#include "INtpProvider.h"
#include "TransitionTableFsm.h"

namespace plom {

enum class GnssConnectionState {
  Initialization,
  // Parent of all states that are listed after Connected. In Connecting itself, the manager waits for the next attempt.
  Connecting,
  Connected,
  GettingDevicesMainProvider,
  SelectingDeviceMainProvider,
  ConnectingToDeviceMainProvider,
  ValidationDataMainProvider,
  GettingDevicesSpareProvider,
  SelectingDeviceSpareProvider,
  ConnectingToDeviceSpareProvider,
  ValidationDataSpareProvider
};
PLOM_DESCRIBE_ENUM(GnssConnectionState, Initialization, Connecting, Connected, GettingDevicesMainProvider,
                   SelectingDeviceMainProvider, ConnectingToDeviceMainProvider, ValidationDataMainProvider,
                   GettingDevicesSpareProvider, SelectingDeviceSpareProvider, ConnectingToDeviceSpareProvider,
                   ValidationDataSpareProvider)

enum class GnssConnectionEvent {
  ConnectingRequested,
  ConnectToGnssByTimeoutRequested,
  Connected,
  CheckIfReconnectingRequiredRequested,
  ReconnectionToMainRequested,
  ReconnectionToSpareRequested,
  DevicesReceived,
  DeviceSelected,
  DeviceConnected,
  FailedToGetDevices,
  FailedToSelectDevice,
  FailedToConnectDevice,
  ValidDataReceived,
  InvalidDataReceived,
  ChangeGnssModeRequested
};
PLOM_DESCRIBE_ENUM(GnssConnectionEvent, ConnectingRequested, ConnectToGnssByTimeoutRequested, Connected,
                   CheckIfReconnectingRequiredRequested, ReconnectionToMainRequested, ReconnectionToSpareRequested,
                   DevicesReceived, DeviceSelected, DeviceConnected, FailedToGetDevices, FailedToSelectDevice,
                   FailedToConnectDevice, ValidDataReceived, InvalidDataReceived, ChangeGnssModeRequested)

// Connects to the main source, or to the spare source if the main source fails. If both fail, tries the main source
// again: at once if some paired devices have not been tried yet, otherwise after 7 s.
class GnssManager : public Component, public IGnssManager, public ICompassManager {
 public:
  GnssManager();

  // Call this before the first ReadGnss(). Throws std::invalid_argument if an argument is null.
  void Init(INotificationManager* notificationManager, std::shared_ptr<IGnssDeviceSelectionStrategy> selectionStrategy,
            std::shared_ptr<IGnssProviderFactory> mainFactory, std::shared_ptr<IGnssProviderFactory> spareFactory);
  // Prevents connections until ChangeGnssMode() is called. Otherwise, the manager might connect to a source that the
  // user has not chosen.
  void RequireModeBeforeConnection() { _mustWaitForMode = true; }
  // Sets the clock that corrects the timestamps of fixes. The manager passes each valid fix to this clock, because a
  // fix may show that the phone's clock is wrong.
  void SetNtpProvider(INtpProvider* ntpProvider) { _ntpProvider = ntpProvider; }
  // Sets the timeouts and intervals in seconds. ChangeGnssMode() resets all of them to 7.
  void ConfigureTimings(int reconnectionTimeout, int dataValidation, int checkingReconnection, int waitValidData);

  GnssStatus GetStatus() const override;
  GnssData ReadGnss() override;
  RoutineOf<GnssData> ReadGnssWithTimeout(int timeoutSeconds) override;
  RoutineOf<GnssData> ReadGnssWithTimeout() override;
  void ChangeGnssMode(GnssMode gnssMode, ExternalGnssProviderDetails externalGnssProviderDetails) override;
  GnssDeviceInfo GetConnectedDevice() const override;
  GnssMode GetGnssMode() const override;

  float GetCurrentCompassTrueHeading() override;
  std::optional<float> ReadCompass() override;

  void OnFirstFrame() override;
  void OnPause(bool isPaused) override;
  void OnDestroyed() override;

 private:
  using State = GnssConnectionState;
  using Event = GnssConnectionEvent;

  struct Settings {
    plom::GnssMode GnssMode = plom::GnssMode::Internal;
    plom::ExternalGnssProviderDetails ExternalGnssProviderDetails = plom::ExternalGnssProviderDetails::Bluetooth;
    bool operator==(const Settings&) const = default;
  };
  struct Timings {
    int ReconnectionTimeoutSeconds = 7;
    int DataValidationTimeoutSeconds = 7;
    int CheckingReconnectionTimeoutSeconds = 7;
    int WaitValidDataForSeconds = 7;
  };
  enum class ProviderSlot { None, Main, Spare };
  struct SourceConnection {
    ProviderSlot UsedSlot = ProviderSlot::None;
    std::unique_ptr<IGnssProvider> Provider;  // null if UsedSlot is None
    std::optional<GnssDeviceInfo> Device;     // the connected device; empty until it has sent a valid fix
  };
  // Stores the newest fix. Limits the events for new fixes to one every 0.1 s.
  struct DataBuffer {
    std::optional<GnssData> Data;
    double LastEventAt = -std::numeric_limits<double>::infinity();  // monotonic seconds
    bool UpdateData(const GnssData& data);                          // true if an event may be raised now
  };

  void InitFsm();
  // TriggerEvent() and LogThrottled() log a repeated text only once in ten minutes, and as a trace in between.
  // Otherwise, the search for a receiver that is switched off would fill the log. After a connection has started or
  // ended, and after a change of the mode, all texts are logged again.
  void TriggerEvent(Event event, bool logAsTrace = false);
  void LogThrottled(const std::string& line);
  bool IsConnected() const { return _fsm.IsInState(State::Connected); }

  // Actions of the state machine.
  void PlanReconnection();
  void CreateProvider(ProviderSlot slot);
  void RequestPairedDevices();
  void SelectDeviceForConnection();
  void ConnectToDevice();
  void StartValidationTimeout();
  void StopValidationTimeout();
  void EnterConnectedState();
  void StartConnectionCheck();  // stores the connected device, and calls ReconnectIfRequired() every 7 s
  void NotifyAboutConnection();
  void StopConnectionCheck();
  void ClearFixAndDevice();
  void ReconnectIfRequired();  // after a change of the mode, without new fixes, or to leave the spare source
  void PublishValidFix();
  void LogInvalidData();
  void SetModeForNextProvider();

  bool HasProvider(const std::shared_ptr<IGnssProviderFactory>& factory) const;
  void StopProvider();
  void ReceiveData(GnssData data);
  void SetMeasurementTime(GnssData& data);
  bool IsFixRecent() const;
  void RequestConnection();

  static RoutineOf<GnssData> WaitForValidFix(Ref<GnssManager> manager, int timeoutSeconds);

  const LogPtr _log;
  FailureLogThrottle _logThrottle;
  TransitionTableFsm<Event, State, GnssManager> _fsm;
  bool _mustWaitForMode = false;  // if true, the manager does not connect before ChangeGnssMode()
  bool _isConnectionRequested = false;

  Ref<INotificationManager> _notificationManager;
  Ref<INtpProvider> _ntpProvider;
  std::shared_ptr<IGnssDeviceSelectionStrategy> _deviceSelectionStrategy;
  std::shared_ptr<IGnssProviderFactory> _mainFactory;
  std::shared_ptr<IGnssProviderFactory> _spareFactory;

  Settings _requestedSettings;      // from the last ChangeGnssMode()
  Settings _settings;               // for the next provider
  bool _isProviderUpToDate = true;  // false from a change of the mode until the next provider is created
  GnssMode _previousGnssMode = GnssMode::Internal;  // mode of the current provider while _isProviderUpToDate is false
  Timings _timings;

  SourceConnection _sourceConnection;
  std::vector<GnssDeviceInfo> _pairedDevices;
  std::size_t _nextDeviceIndex = 0;  // of the device to try next; wraps round at _pairedDevices.size()
  std::string _workingReceiverId;    // the first device that has sent data with _settings; no other device is tried
  GnssDeviceInfo _selectedDevice;
  GnssDeviceInfo _connectedDevice;  // name and id that the provider has reported
  DataBuffer _validDataBuffer;
  DataBuffer _invalidDataBuffer;
  GnssData _currentGnssData;
  double _lastFixArrivedAt = 0;    // monotonic seconds
  Duration _clockOffsetAtPause{};  // UtcMinusMonotonic() at the last pause
};

}  // namespace plom
