#include "GnssManager.h"

#include "Clock.h"
#include "Engine.h"
#include "ExecutionContext.h"
#include "GnssDataExtensions.h"
#include "GnssProviderContractValidator.h"
#include "Localisation.h"
#include "LocateUser.h"
#include "LocationSensors.h"
#include "NtpProvider.h"
#include "Positioning.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr std::string_view PLAN_RECONNECTION_TIMER = "PlanReconnectionTimerHandler";
constexpr std::string_view RECONNECTING_CHECKING_TIMER = "PlanReconnectingCheckingTimerHandler";
constexpr std::string_view VALIDATION_TIMER = "ValidationTimeoutHandler";

// An invalid fix at the default location of the active company.
GnssData DefaultPosition() {
  const auto session = SessionProperties();
  std::vector<CompanyPtr> companies;
  const bool hasCompanies = session && session->TryGetProperty("DeviceCompanies", companies) && !companies.empty();
  const GeoCoordinate location = (hasCompanies ? FindCompanyLocation() : std::nullopt).value_or(GeoCoordinate());
  return GnssData::InvalidData(location.Latitude, location.Longitude);
}

}  // namespace

bool GnssManager::DataBuffer::UpdateData(const GnssData& data) {
  constexpr double FLUSH_TIME_SECONDS = 0.1;
  Data = data;
  const double now = CurrentClock().MonotonicSeconds();
  if (LastFlush + FLUSH_TIME_SECONDS >= now) return false;
  LastFlush = now;
  return true;
}

GnssManager::GnssManager()
    : _log(LogManager::GetLogger<GnssManager>()), _fsm(this, State::Initialization, "GnssManager", 0) {
  InitFsm();
}

void GnssManager::InitFsm() {
  using M = GnssManager;
  const auto describeSlot = [this](ProviderSlot slot, State getting, State selecting, State connecting,
                                   State validating) {
    _fsm.CreateState(getting).Parent(State::Connecting).Enter([slot](M& manager) {
      manager.InitConnectionState(slot);
      manager.GetDevices();
    });
    _fsm.CreateState(selecting).Parent(State::Connecting).Enter(std::mem_fn(&M::SelectDeviceForConnection));
    _fsm.CreateState(connecting).Parent(State::Connecting).Enter(std::mem_fn(&M::ConnectToDevice));
    _fsm.CreateState(validating)
        .Parent(State::Connecting)
        .Enter(std::mem_fn(&M::RegisterValidationTimeout))
        .Exit(std::mem_fn(&M::UnregisterValidationTimeout));

    // If the main source fails, the spare source is tried. If the spare source fails, too, the main source is tried
    // again after a pause.
    const bool isMain = slot == ProviderSlot::Main;
    const State nextState = isMain ? State::GettingDevicesSpareProvider : State::Connecting;
    const std::function<void(M&)> pause = isMain ? std::function<void(M&)>() : std::mem_fn(&M::PlanReconnection);
    _fsm.AddTransition(getting, Event::DevicesReceived, selecting);
    _fsm.AddTransition(getting, Event::FailedToGetDevices, nextState, pause);
    _fsm.AddTransition(selecting, Event::DeviceSelected, connecting);
    _fsm.AddTransition(selecting, Event::FailedToSelectDevice, nextState, pause);
    _fsm.AddTransition(connecting, Event::DeviceConnected, validating);
    _fsm.AddTransition(connecting, Event::FailedToConnectDevice, nextState, pause);
    _fsm.AddTransition(validating, Event::ValidDataReceived, {}, [](M& manager) {
      manager.TreatAsConnected();  // must come first: StoreValidData() calls listeners, which may throw
      manager.StoreValidData();
    });
    _fsm.AddTransition(validating, Event::InvalidDataReceived, {}, std::mem_fn(&M::LogInvalidData));
    _fsm.AddTransition(validating, Event::FailedToConnectDevice, nextState, pause);
    _fsm.AddTransition(validating, Event::Connected, State::Connected);
  };

  _fsm.CreateState(State::Initialization);
  _fsm.CreateState(State::Connecting);
  _fsm.CreateState(State::Connected)
      .Enter([](M& manager) {
        manager._logThrottle = {};
        manager.RegisterReconnectingChecking();
        manager.NotifyAboutConnection();
      })
      .Exit([](M& manager) {
        manager._logThrottle = {};
        manager.UnregisterReconnectingChecking();
        manager.MarkDataAsInvalid();
        manager.OnStatusChanged.Invoke(GnssStatus::Disconnected);
      });
  describeSlot(ProviderSlot::Main, State::GettingDevicesMainProvider, State::SelectingDeviceMainProvider,
               State::ConnectingToDeviceMainProvider, State::ValidationDataMainProvider);
  describeSlot(ProviderSlot::Spare, State::GettingDevicesSpareProvider, State::SelectingDeviceSpareProvider,
               State::ConnectingToDeviceSpareProvider, State::ValidationDataSpareProvider);

  _fsm.AddTransition(State::Initialization, Event::ConnectingRequested, State::GettingDevicesMainProvider);
  _fsm.AddTransition(State::Connecting, Event::ConnectToGnssByTimeoutRequested, State::GettingDevicesMainProvider);
  _fsm.AddTransition(State::Connecting, Event::InvalidDataReceived);
  _fsm.AddTransition(State::GettingDevicesSpareProvider, Event::InvalidDataReceived);
  _fsm.AddTransition(State::Connected, Event::ValidDataReceived, {}, std::mem_fn(&M::StoreValidData));
  _fsm.AddTransition(State::Connected, Event::InvalidDataReceived, {}, std::mem_fn(&M::LogInvalidData));
  _fsm.AddTransition(State::Connected, Event::CheckIfReconnectingRequiredRequested, {},
                     std::mem_fn(&M::CheckIfReconnectingRequired));
  _fsm.AddTransition(State::Connected, Event::ReconnectionToMainRequested, State::GettingDevicesMainProvider);
  _fsm.AddTransition(State::Connected, Event::ReconnectionToSpareRequested, State::GettingDevicesSpareProvider);
  // If the connection is lost, searches for the devices of the main source again.
  _fsm.AddTransition(State::Connected, Event::FailedToConnectDevice, State::GettingDevicesMainProvider);
  _fsm.AddGlobalAction(Event::ChangeGnssModeRequested, std::mem_fn(&M::ApplyRequestedMode));
}

void GnssManager::Init(INotificationManager* notificationManager,
                       std::shared_ptr<IGnssDeviceSelectionStrategy> selectionStrategy,
                       std::shared_ptr<IGnssProviderFactory> mainFactory,
                       std::shared_ptr<IGnssProviderFactory> spareFactory) {
  ThrowIfEmpty(notificationManager, "notificationManager");
  ThrowIfEmpty(selectionStrategy, "selectionStrategy");
  ThrowIfEmpty(mainFactory, "mainFactory");
  ThrowIfEmpty(spareFactory, "spareFactory");
  _notificationManager = notificationManager;
  _deviceSelectionStrategy = std::move(selectionStrategy);
  _mainFactory = std::move(mainFactory);
  _spareFactory = std::move(spareFactory);
}

void GnssManager::ConfigureTimings(int reconnectionTimeout, int dataValidation, int checkingReconnection,
                                   int waitValidData) {
  if (!_mainFactory) throw std::logic_error("Timings should be set before call this method.");
  _timings = {reconnectionTimeout, dataValidation, checkingReconnection, waitValidData};
}

void GnssManager::OnFirstFrame() { StartRoutine(_fsm.StartFsm()); }

// The monotonic clock may stop while the phone sleeps, so this adds the time slept to the age of all fixes. It also
// restarts the validation timeout, because no data could arrive. The restart waits for the next frame: until then,
// timers use the time of the last frame before the pause.
void GnssManager::OnPause(bool isPaused) {
  if (isPaused) {
    _clockOffsetAtPause = UtcMinusMonotonic();
    return;
  }
  const double sleptSeconds =
      std::max(0.0, std::chrono::duration<double>(UtcMinusMonotonic() - _clockOffsetAtPause).count());
  _lastFixArrivedAt -= sleptSeconds;
  _currentGnssData.MeasuredAt -= sleptSeconds;
  if (_validDataBuffer.Data) _validDataBuffer.Data->MeasuredAt -= sleptSeconds;  // the fix's event may still be pending
  Post([this] {
    if (IsTimerRunning(VALIDATION_TIMER)) RegisterValidationTimeout();
  });
}

void GnssManager::OnDestroyed() {
  StopProvider();
  if (const auto& service = CurrentPositioning().LocationService) service->Stop();
  if (const auto& compass = CurrentPositioning().Compass) compass->SetEnabled(false);
}

GnssStatus GnssManager::GetStatus() const {
  if (!_connection.Device) return GnssStatus::Disconnected;
  return IsInternal(*_connection.Device) ? GnssStatus::ConnectedInternal : GnssStatus::ConnectedExternal;
}

GnssDeviceInfo GnssManager::GetConnectedDevice() const {
  return _connection.Device.value_or(GnssDeviceInfo{"None", "None"});
}

GnssMode GnssManager::GetGnssMode() const { return _areSettingsApplied ? _settings.GnssMode : _previousGnssMode; }

void GnssManager::ChangeGnssMode(GnssMode gnssMode, ExternalGnssProviderDetails externalGnssProviderDetails) {
  _requestedSettings = {gnssMode, externalGnssProviderDetails};
  _waitsForMode = false;
  // Before the first connection, applies the mode at once: a connection may have been requested already.
  if (_fsm.IsInState(State::Initialization)) return ApplyRequestedMode();
  TriggerEvent(Event::ChangeGnssModeRequested);
}

float GnssManager::GetCurrentCompassTrueHeading() {
  constexpr float ANY_ACCURACY = 10;  // metres; any value will do, as the compass only needs a running service
  const auto& service = CurrentPositioning().LocationService;
  const auto& compass = CurrentPositioning().Compass;
  if (!service || !compass) return 0;
  if (service->Status() == LocationServiceStatus::Stopped) service->Start(ANY_ACCURACY, ANY_ACCURACY);
  if (!compass->IsEnabled()) compass->SetEnabled(true);
  return compass->TrueHeading();
}

std::optional<float> GnssManager::ReadCompass() {
  const float heading = GetCurrentCompassTrueHeading();
  const Positioning& phone = CurrentPositioning();
  const bool isRunning =
      phone.Compass && phone.LocationService && phone.LocationService->Status() == LocationServiceStatus::Running;
  return isRunning ? std::optional(heading) : std::nullopt;
}

void GnssManager::TriggerEvent(Event event, bool logAsTrace) {
  const auto shouldLog = [&] { return _logThrottle.ShouldLog(Format("{0} in {1}", event, _fsm.GetCurrentState())); };
  _fsm.TriggerEvent(event, logAsTrace || !shouldLog());
}

void GnssManager::LogThrottled(const std::string& line) {
  _logThrottle.ShouldLog(line) ? _log->LogInfo(line) : _log->LogTrace(line);
}

GnssData GnssManager::ReadGnss() {
  if (_currentGnssData.IsValid() && IsFixRecent()) return _currentGnssData;
  RequestConnecting();
  return DefaultPosition();
}

// True if the fix was measured in the last 14 s, for which the phone's path is stored. Also true for a fix that has
// just arrived, because a wrong clock may make it look older.
bool GnssManager::IsFixRecent() const {
  constexpr double MAX_AGE = 14, MAX_SECONDS_SINCE_ARRIVAL = 2;  // seconds
  const double now = CurrentClock().MonotonicSeconds();
  return now < _currentGnssData.MeasuredAt + MAX_AGE || now < _lastFixArrivedAt + MAX_SECONDS_SINCE_ARRIVAL;
}

// Sets the time at which the fix was measured. If a source only repeats its last fix, the time stays as it was.
void GnssManager::SetMeasurementTime(GnssData& data) {
  const auto& time = data.MetaInfo.Gga.FixTime;
  const bool isRepeated = time && time == _currentGnssData.MetaInfo.Gga.FixTime &&
                          data.Latitude == _currentGnssData.Latitude && data.Longitude == _currentGnssData.Longitude;
  if (!isRepeated) _lastFixArrivedAt = CurrentClock().MonotonicSeconds();
  data.MeasuredAt = isRepeated ? _currentGnssData.MeasuredAt : _lastFixArrivedAt - AgeOf(data, _networkTime.Get());
}

void GnssManager::RequestConnecting() {
  if (_waitsForMode || !_fsm.IsInState(State::Initialization) || std::exchange(_isConnectingRequested, true)) return;
  TriggerEvent(Event::ConnectingRequested);
}

RoutineOf<GnssData> GnssManager::ReadGnssWithTimeout() { return ReadGnssWithTimeout(_timings.WaitValidDataForSeconds); }

RoutineOf<GnssData> GnssManager::ReadGnssWithTimeout(int timeoutSeconds) {
  return WaitForValidFix(this, timeoutSeconds);
}

RoutineOf<GnssData> GnssManager::WaitForValidFix(Ref<GnssManager> manager, int timeoutSeconds) {
  GnssData fix = manager->ReadGnss();
  const bool isFixPossible =
      manager->HasProvider(manager->_mainFactory) || manager->HasProvider(manager->_spareFactory);
  for (int second = 0; isFixPossible && second < timeoutSeconds && !fix.IsValid(); ++second) {
    co_yield Seconds{1};
    fix = manager->ReadGnss();
  }
  co_yield fix;
}

bool GnssManager::HasProvider(const std::shared_ptr<IGnssProviderFactory>& factory) const {
  return factory && factory->HasProvider(_settings.GnssMode, _settings.ExternalGnssProviderDetails);
}

// Tries the next paired device at once. After the last one, waits for ReconnectionTimeoutSeconds.
void GnssManager::PlanReconnection() {
  LogThrottled("FSM ACTION Plan reconnection.");
  const bool hasNext = _pairedDevices.size() > 1 && ++_nextDeviceIndex % _pairedDevices.size() != 0;
  StartTimer(std::string(PLAN_RECONNECTION_TIMER), hasNext ? 0 : _timings.ReconnectionTimeoutSeconds,
             [this] { TriggerEvent(Event::ConnectToGnssByTimeoutRequested); });
}

// Stops the old provider before the new one is created, because both may use the same plug-in.
void GnssManager::InitConnectionState(ProviderSlot slot) {
  LogThrottled("FSM ACTION Init connection state.");
  LogThrottled(Format("Settings applied, gnssMode {0}, external gnss provider details {1}.", _settings.GnssMode,
                      _settings.ExternalGnssProviderDetails));
  _areSettingsApplied = true;
  StopProvider();
  try {
    const auto& factory = slot == ProviderSlot::Main ? _mainFactory : _spareFactory;
    if (!factory) throw std::logic_error("Init should be called before positions are read.");
    auto provider = factory->CreateGnssProvider(_settings.GnssMode, _settings.ExternalGnssProviderDetails, this);
    if (!provider) return;
    _connection.Provider = std::make_unique<GnssProviderContractValidator>(std::move(provider));
    _connection.UsedSlot = slot;
  } catch (...) {
    _log->LogException(std::current_exception());  // GetDevices() will report the failure, as there is no provider
  }
}

void GnssManager::StopProvider() {
  const Connection oldConnection = std::exchange(_connection, {});
  _currentGnssData = GnssData::InvalidData(0, 0);  // the old source's fix is out of date now
  if (!oldConnection.Provider) return;
  _log->LogTrace("Stop and dispose");
  try {
    oldConnection.Provider->StopListenDevice();
  } catch (...) {
    _log->LogException(std::current_exception());
  }
}

void GnssManager::GetDevices() {
  LogThrottled("FSM ACTION Get Devices.");
  if (_connection.UsedSlot == ProviderSlot::None) {
    LogThrottled("None connection slot is used.");
    TriggerEvent(Event::FailedToGetDevices);
    return;
  }
  _pairedDevices.clear();
  try {
    _connection.Provider->GetGnssDevicesAsync(
        "",
        [this](const std::vector<GnssDeviceInfo>& devices) {
          _pairedDevices = devices;
          TriggerEvent(Event::DevicesReceived);
        },
        [this](const ErrorReason& reason) {
          if (_logThrottle.ShouldLog(reason.ErrorMessage)) _log->LogWarning(reason.ErrorMessage);
          TriggerEvent(Event::FailedToGetDevices);
        });
  } catch (...) {
    _log->LogException(std::current_exception());
    TriggerEvent(Event::FailedToGetDevices);
  }
}

// Tries all paired devices in turn until one has sent data. From then on, only that device is used: after a lost
// connection, the next one could be a colleague's receiver.
void GnssManager::SelectDeviceForConnection() {
  LogThrottled("FSM ACTION Select Device For Connection.");
  if (!_userDeviceId.empty())
    std::erase_if(_pairedDevices, [&](const GnssDeviceInfo& device) { return device.Id != _userDeviceId; });
  if (_pairedDevices.empty()) {
    LogThrottled("No paired devices.");
    TriggerEvent(Event::FailedToSelectDevice);
    return;
  }
  std::ranges::rotate(_pairedDevices, _pairedDevices.begin() + _nextDeviceIndex % _pairedDevices.size());
  try {
    _selectedDevice = _deviceSelectionStrategy->SelectGnssDevice(_pairedDevices);
    TriggerEvent(Event::DeviceSelected);
  } catch (const std::exception& error) {
    _log->LogErrorFormat("Can't select device: {0}", error.what());
    TriggerEvent(Event::FailedToSelectDevice);
  }
}

void GnssManager::ConnectToDevice() {
  LogThrottled("FSM ACTION Connect To Device.");
  try {
    _connection.Provider->StartListenDeviceAsync(
        _selectedDevice.Id,
        [this](const std::string& deviceName, const std::string& address) {
          _connectedDevice = {address, deviceName};
          LogThrottled(Format("Connection success, device id '{0}', '{1}'.", address, deviceName));
          TriggerEvent(Event::DeviceConnected);
        },
        [this](const ErrorReason& reason) {
          LogThrottled(Format("Connection to devices failed: {0}.", reason.ErrorMessage));
          _currentGnssData = GnssData::InvalidData(0, 0);
          TriggerEvent(Event::FailedToConnectDevice);
        },
        [this](const GnssData& data) { ReceiveData(data); });
  } catch (...) {
    _log->LogException(std::current_exception());
    _currentGnssData = GnssData::InvalidData(0, 0);
    TriggerEvent(Event::FailedToConnectDevice);
  }
}

void GnssManager::ReceiveData(GnssData data) {
  _log->LogTraceFormat("Latitude: {0} Longtitude: {1}", data.Latitude, data.Longitude);
  const bool isReceiver = data.IsValid() || !data.MetaInfo.RawData.empty();  // a receiver may not have a position yet
  if (isReceiver && _areSettingsApplied) _userDeviceId = _selectedDevice.Id;
  if (data.IsValid()) {
    if (_networkTime) {
      _networkTime->OnFix(data);
      CorrectFixTime(data, *_networkTime);
    }
    SetMeasurementTime(data);
    _currentGnssData = data;
    if (_validDataBuffer.UpdateData(data)) TriggerEvent(Event::ValidDataReceived, IsConnected());
  } else if (_invalidDataBuffer.UpdateData(data)) {
    TriggerEvent(Event::InvalidDataReceived);
  }
}

void GnssManager::RegisterValidationTimeout() {
  LogThrottled("FSM ACTION Register validation timeout.");
  StartTimer(std::string(VALIDATION_TIMER), _timings.DataValidationTimeoutSeconds,
             [this] { TriggerEvent(Event::FailedToConnectDevice); });
}

void GnssManager::UnregisterValidationTimeout() {
  LogThrottled("FSM ACTION Unregister validation timeout.");
  CancelTimer(VALIDATION_TIMER);
}

void GnssManager::TreatAsConnected() {
  LogThrottled("FSM ACTION Treat as connected.");
  TriggerEvent(Event::Connected);
}

void GnssManager::RegisterReconnectingChecking() {
  LogThrottled("FSM ACTION Register reconnecting checking.");
  const double period = _timings.CheckingReconnectionTimeoutSeconds;
  StartTimer(std::string(RECONNECTING_CHECKING_TIMER), period, period,
             [this] { TriggerEvent(Event::CheckIfReconnectingRequiredRequested); });
  _connection.Device = _connectedDevice;
}

void GnssManager::UnregisterReconnectingChecking() {
  LogThrottled("FSM ACTION Unregister reconnecting checking.");
  CancelTimer(RECONNECTING_CHECKING_TIMER);
}

void GnssManager::NotifyAboutConnection() {
  if (GetStatus() == GnssStatus::ConnectedExternal && _notificationManager)
    _notificationManager->ShowNotification(
        NotificationType::Info, Format(Localise("SystemMessages/connected_to_gnss_device"), GetConnectedDevice().Name));
  OnStatusChanged.Invoke(GetStatus());
}

void GnssManager::MarkDataAsInvalid() {
  LogThrottled("FSM ACTION Mark data as invalid.");
  _currentGnssData = GnssData::InvalidData(0, 0);
  _connection.Device.reset();
}

void GnssManager::CheckIfReconnectingRequired() {
  LogThrottled("FSM ACTION Check if reconnection required.");
  const bool isMain = _connection.UsedSlot == ProviderSlot::Main;
  const double secondsWithoutFix =
      std::min(CurrentClock().MonotonicSeconds() - _validDataBuffer.LastFlush, Engine::Current().SecondsInForeground());
  const bool isStale = secondsWithoutFix > _timings.DataValidationTimeoutSeconds;
  if (!_areSettingsApplied)
    TriggerEvent(Event::ReconnectionToMainRequested);
  else if (isStale && isMain)
    TriggerEvent(Event::ReconnectionToSpareRequested);
  else if (!isMain)
    TriggerEvent(Event::ReconnectionToMainRequested);
}

void GnssManager::StoreValidData() {
  constexpr std::string_view LINE = "FSM ACTION Store valid data.";
  IsConnected() ? _log->LogTrace(LINE) : _log->LogInfo(LINE);
  _currentGnssData = *_validDataBuffer.Data;
  OnNewGnss.Invoke(_currentGnssData);
}

void GnssManager::LogInvalidData() {
  LogThrottled("FSM ACTION Log invalid data.");
  LogThrottled("Data isn't valid.");
}

void GnssManager::ApplyRequestedMode() {
  _logThrottle = {};
  LogThrottled("FSM ACTION Change gnss mode.");
  _timings = Timings();
  if (_areSettingsApplied) _previousGnssMode = _settings.GnssMode;
  if (_requestedSettings != _settings) _userDeviceId.clear();
  _settings = _requestedSettings;
  _areSettingsApplied = false;
}

}  // namespace plom
