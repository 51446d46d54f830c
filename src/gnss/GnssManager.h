// Keeps a source of positions connected, watches what it delivers, and hands out the newest fix.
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
  Connecting,  // the parent of all that follow but Connected; by itself: waiting for the next attempt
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

// A failure of the main source leads to the spare one, a failure of that to a new attempt on the main one after 7 s.
class GnssManager : public Component, public IGnssManager, public ICompassManager {
 public:
  GnssManager();

  // Before the first frame. Each is an std::invalid_argument when missing.
  void Init(INotificationManager* notificationManager, std::shared_ptr<IGnssDeviceSelectionStrategy> selectionStrategy,
            std::shared_ptr<IGnssProviderFactory> mainFactory, std::shared_ptr<IGnssProviderFactory> spareFactory);
  // Until the next ChangeGnssMode nothing is connected, whoever asks: it would be a source that nobody has chosen.
  void WaitForGnssMode() { _waitsForMode = true; }
  // Corrects the times of fixes, and learns from them.
  void SetNetworkTime(INtpProvider* networkTime) { _networkTime = networkTime; }
  // Seconds. A change of the mode sets them back to 7.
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
  struct Connection {
    ProviderSlot UsedSlot = ProviderSlot::None;
    std::unique_ptr<IGnssProvider> Provider;  // with a slot
    std::optional<GnssDeviceInfo> Device;     // none until its data have proved valid
  };
  // Lets an event through at most every 0.1 s; the newest fix is kept in any case.
  struct DataBuffer {
    std::optional<GnssData> Data;
    double LastFlush = -std::numeric_limits<double>::infinity();  // monotonic seconds
    bool UpdateData(const GnssData& data);                        // true when the event may go
  };

  void InitFsm();
  // What repeats all day, as the search for a receiver that is switched off, is worth a line in ten minutes. A new
  // connection, its end and another mode make all of it news.
  void TriggerEvent(Event event, bool logAsTrace = false);
  void LogThrottled(const std::string& line);
  bool IsConnected() const { return _fsm.IsInState(State::Connected); }

  // The machine's actions.
  void PlanReconnection();
  void InitConnectionState(ProviderSlot slot);
  void GetDevices();
  void SelectDeviceForConnection();
  void ConnectToDevice();
  void RegisterValidationTimeout();
  void UnregisterValidationTimeout();
  void TreatAsConnected();
  void RegisterReconnectingChecking();
  void NotifyAboutConnection();
  void UnregisterReconnectingChecking();
  void MarkDataAsInvalid();
  void CheckIfReconnectingRequired();
  void StoreValidData();
  void LogInvalidData();
  void ApplyRequestedMode();

  bool HasProvider(const std::shared_ptr<IGnssProviderFactory>& factory) const;
  void DropProvider();
  void ReceiveData(GnssData data);
  void TellWhenMeasured(GnssData& data);
  bool IsOfNow() const;
  void RequestConnecting();

  static RoutineOf<GnssData> WaitForValidFix(Ref<GnssManager> manager, int timeoutSeconds);

  const LogPtr _log;
  FailureLogThrottle _logged;
  TransitionTableFsm<Event, State, GnssManager> _fsm;
  bool _waitsForMode = false;
  bool _isConnectingRequested = false;

  Ref<INotificationManager> _notificationManager;
  Ref<INtpProvider> _networkTime;
  std::shared_ptr<IGnssDeviceSelectionStrategy> _deviceSelectionStrategy;
  std::shared_ptr<IGnssProviderFactory> _mainFactory;
  std::shared_ptr<IGnssProviderFactory> _spareFactory;

  Settings _requested;  // by the last ChangeGnssMode
  Settings _settings;   // for the next provider
  bool _areSettingsApplied = true;
  GnssMode _previousGnssMode = GnssMode::Internal;  // in force while newer settings wait
  Timings _timings;

  Connection _connection;
  std::vector<GnssDeviceInfo> _pairedDevices;
  std::size_t _turn = 0;   // of the paired ones
  std::string _ownDevice;  // its id: the one that has answered since the source was chosen
  GnssDeviceInfo _selectedDevice;
  GnssDeviceInfo _connectedDevice;  // as the provider reported it
  DataBuffer _validDataBuffer;
  DataBuffer _invalidDataBuffer;
  GnssData _currentGnssData;
  double _arrivedAt = 0;       // the newest fix, in monotonic seconds
  Duration _settingAtPause{};  // of the phone's clock: the count of seconds may stand still while the phone sleeps
};

}  // namespace plom
