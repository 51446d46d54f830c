/*
 * Runs a state machine that lists the paired devices of a source, selects one, connects to it and
 * waits for a valid fix, first with the main factory and then with the spare one. Init() must come
 * first; then the first ReadGnss() starts the search. Providers answer through callbacks that
 * raise events, and the transition table in InitFsm() decides which action follows. ReceiveData()
 * stamps valid fixes and stores them in _currentGnssData, which is invalidated when the source is
 * stopped or lost. A new mode waits in _settings until CreateProvider() uses it.
 */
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

constexpr std::string_view RECONNECTION_TIMER = "PlanReconnectionTimerHandler";
constexpr std::string_view CONNECTION_CHECK_TIMER = "PlanReconnectingCheckingTimerHandler";
constexpr std::string_view VALIDATION_TIMER = "ValidationTimeoutHandler";

// The fix is at the default location of the active company, or at 0, 0 if that location is unknown.
GnssData InvalidFixAtCompany() {
  const auto sessionProperties = SessionProperties();
  std::vector<CompanyPtr> companies;
  const bool hasCompanies =
      sessionProperties && sessionProperties->TryGetProperty("DeviceCompanies", companies) && !companies.empty();
  const GeoCoordinate location = (hasCompanies ? FindCompanyLocation() : std::nullopt).value_or(GeoCoordinate());
  return GnssData::InvalidData(location.Latitude, location.Longitude);
}

}  // namespace

bool GnssManager::DataBuffer::UpdateData(const GnssData& data) {
  constexpr double FLUSH_TIME_SECONDS = 0.1;
  // Stores the data even if no event may be raised, so that the next event delivers the newest
  // fix. After an event at 10.00 s, data at 10.05 s returns false and data at 10.12 s returns
  // true.
  Data = data;
  const double now = CurrentClock().MonotonicSeconds();
  if (LastEventAt + FLUSH_TIME_SECONDS >= now) return false;
  LastEventAt = now;
  return true;
}

GnssManager::GnssManager()
    : _log(LogManager::GetLogger<GnssManager>()), _fsm(this, State::Initialization, "GnssManager", 0) {
  InitFsm();
}

void GnssManager::InitFsm() {
  using M = GnssManager;
  const auto addStatesForProvider = [this](ProviderSlot slot, State gettingDevices, State selectingDevice,
                                           State connectingToDevice, State validatingData) {
    // RequestPairedDevices() reads the slot and the provider that CreateProvider() has just set,
    // so the order matters. The slot is captured by value because the action runs after this
    // function has returned.
    _fsm.CreateState(gettingDevices).Parent(State::Connecting).Enter([slot](M& manager) {
      manager.CreateProvider(slot);
      manager.RequestPairedDevices();
    });
    _fsm.CreateState(selectingDevice).Parent(State::Connecting).Enter(std::mem_fn(&M::SelectDeviceForConnection));
    _fsm.CreateState(connectingToDevice).Parent(State::Connecting).Enter(std::mem_fn(&M::ConnectToDevice));
    // Every way out of this state stops the timeout. If it still ran in Connected, its
    // FailedToConnectDevice would end the working connection and start a new search.
    _fsm.CreateState(validatingData)
        .Parent(State::Connecting)
        .Enter(std::mem_fn(&M::StartValidationTimeout))
        .Exit(std::mem_fn(&M::StopValidationTimeout));

    // If the main source fails, the spare source is tried. If the spare source fails too, PlanReconnection() starts the
    // next attempt with the main source.
    const bool isMainSlot = slot == ProviderSlot::Main;
    const State stateAfterFailure = isMainSlot ? State::GettingDevicesSpareProvider : State::Connecting;
    const std::function<void(M&)> actionAfterFailure =
        isMainSlot ? std::function<void(M&)>() : std::mem_fn(&M::PlanReconnection);
    _fsm.AddTransition(gettingDevices, Event::DevicesReceived, selectingDevice);
    _fsm.AddTransition(gettingDevices, Event::FailedToGetDevices, stateAfterFailure, actionAfterFailure);
    _fsm.AddTransition(selectingDevice, Event::DeviceSelected, connectingToDevice);
    _fsm.AddTransition(selectingDevice, Event::FailedToSelectDevice, stateAfterFailure, actionAfterFailure);
    _fsm.AddTransition(connectingToDevice, Event::DeviceConnected, validatingData);
    _fsm.AddTransition(connectingToDevice, Event::FailedToConnectDevice, stateAfterFailure, actionAfterFailure);
    _fsm.AddTransition(validatingData, Event::ValidDataReceived, {}, [](M& manager) {
      manager.EnterConnectedState();  // must come first: PublishValidFix() calls listeners, which may throw
      manager.PublishValidFix();
    });
    // Invalid data does not extend the timeout, so a receiver that finds no position is given up
    // after DataValidationTimeoutSeconds.
    _fsm.AddTransition(validatingData, Event::InvalidDataReceived, {}, std::mem_fn(&M::LogInvalidData));
    _fsm.AddTransition(validatingData, Event::FailedToConnectDevice, stateAfterFailure, actionAfterFailure);
    _fsm.AddTransition(validatingData, Event::Connected, State::Connected);
  };

  _fsm.CreateState(State::Initialization);
  _fsm.CreateState(State::Connecting);
  _fsm.CreateState(State::Connected)
      .Enter([](M& manager) {
        manager._logThrottle = {};
        // This stores the connected device, from which NotifyAboutConnection() derives the status
        // and the name, so it must run first.
        manager.StartConnectionCheck();
        manager.NotifyAboutConnection();
      })
      .Exit([](M& manager) {
        manager._logThrottle = {};
        manager.StopConnectionCheck();
        // The device is cleared before the listeners are told, so that a listener that calls
        // GetStatus() gets Disconnected, too.
        manager.ClearFixAndDevice();
        manager.OnStatusChanged.Invoke(GnssStatus::Disconnected);
      });
  addStatesForProvider(ProviderSlot::Main, State::GettingDevicesMainProvider, State::SelectingDeviceMainProvider,
                       State::ConnectingToDeviceMainProvider, State::ValidationDataMainProvider);
  addStatesForProvider(ProviderSlot::Spare, State::GettingDevicesSpareProvider, State::SelectingDeviceSpareProvider,
                       State::ConnectingToDeviceSpareProvider, State::ValidationDataSpareProvider);

  _fsm.AddTransition(State::Initialization, Event::ConnectingRequested, State::GettingDevicesMainProvider);
  _fsm.AddTransition(State::Connecting, Event::ConnectToGnssByTimeoutRequested, State::GettingDevicesMainProvider);
  _fsm.AddTransition(State::Connecting, Event::InvalidDataReceived);
  _fsm.AddTransition(State::GettingDevicesSpareProvider, Event::InvalidDataReceived);
  _fsm.AddTransition(State::Connected, Event::ValidDataReceived, {}, std::mem_fn(&M::PublishValidFix));
  _fsm.AddTransition(State::Connected, Event::InvalidDataReceived, {}, std::mem_fn(&M::LogInvalidData));
  _fsm.AddTransition(State::Connected, Event::CheckIfReconnectingRequiredRequested, {},
                     std::mem_fn(&M::ReconnectIfRequired));
  _fsm.AddTransition(State::Connected, Event::ReconnectionToMainRequested, State::GettingDevicesMainProvider);
  _fsm.AddTransition(State::Connected, Event::ReconnectionToSpareRequested, State::GettingDevicesSpareProvider);
  // If the connection is lost, searches for the devices of the main source again.
  _fsm.AddTransition(State::Connected, Event::FailedToConnectDevice, State::GettingDevicesMainProvider);
  // A working connection survives the change for now: ReconnectIfRequired() ends it at its next
  // check. A search in progress uses the new mode when it creates its next provider.
  _fsm.AddGlobalAction(Event::ChangeGnssModeRequested, std::mem_fn(&M::SetModeForNextProvider));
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
  // A null _mainFactory shows that Init() has not been called. A timer that is already running
  // keeps its old interval.
  if (!_mainFactory) throw std::logic_error("Timings should be set before call this method.");
  _timings = {reconnectionTimeout, dataValidation, checkingReconnection, waitValidData};
}

void GnssManager::OnFirstFrame() { StartRoutine(_fsm.StartFsm()); }

// After a pause, adds the time that the phone has slept to the age of all fixes, because the monotonic clock may have
// stopped. Also restarts the validation timeout, because no data could arrive during the pause. The restart waits for
// the next frame: until then, timers use the time of the last frame before the pause.
void GnssManager::OnPause(bool isPaused) {
  if (isPaused) {
    _clockOffsetAtPause = UtcMinusMonotonic();
    return;
  }
  // UTC minus monotonic time grows while the monotonic clock stands still: from 1000 s to 1030 s
  // means 30 s of sleep. If that clock kept running, the result is 0. If UTC was set back
  // meanwhile, the limit of 0 keeps fixes from becoming younger.
  const double sleptSeconds =
      std::max(0.0, std::chrono::duration<double>(UtcMinusMonotonic() - _clockOffsetAtPause).count());
  _lastFixArrivedAt -= sleptSeconds;
  _currentGnssData.MeasuredAt -= sleptSeconds;
  if (_validDataBuffer.Data) _validDataBuffer.Data->MeasuredAt -= sleptSeconds;  // the fix's event may be pending
  Post([this] {
    if (IsTimerRunning(VALIDATION_TIMER)) StartValidationTimeout();
  });
}

void GnssManager::OnDestroyed() {
  StopProvider();
  if (const auto& service = CurrentPositioning().LocationService) service->Stop();
  if (const auto& compass = CurrentPositioning().Compass) compass->SetEnabled(false);
}

// The device is set on entry to Connected, so a receiver that is connected but has not sent a
// valid fix yet still counts as disconnected.
GnssStatus GnssManager::GetStatus() const {
  if (!_sourceConnection.Device) return GnssStatus::Disconnected;
  return IsInternal(*_sourceConnection.Device) ? GnssStatus::ConnectedInternal : GnssStatus::ConnectedExternal;
}

GnssDeviceInfo GnssManager::GetConnectedDevice() const {
  return _sourceConnection.Device.value_or(GnssDeviceInfo{"None", "None"});
}

GnssMode GnssManager::GetGnssMode() const { return _isProviderUpToDate ? _settings.GnssMode : _previousGnssMode; }

void GnssManager::ChangeGnssMode(GnssMode gnssMode, ExternalGnssProviderDetails externalGnssProviderDetails) {
  _requestedSettings = {gnssMode, externalGnssProviderDetails};
  _mustWaitForMode = false;
  // Before the first connection, applies the mode at once. An event would come too late if ReadGnss() has just
  // requested a connection: the manager would first connect with the old mode.
  if (_fsm.IsInState(State::Initialization)) return SetModeForNextProvider();
  TriggerEvent(Event::ChangeGnssModeRequested);
}

// Starts the location service and the compass if they are off. Without these sensors the result is
// 0, which looks like north; ReadCompass() returns an empty value instead.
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
  // This comes before the check of the status because it is the call that starts the service.
  // While the service is still starting, the heading is dropped.
  const float heading = GetCurrentCompassTrueHeading();
  const Positioning& positioning = CurrentPositioning();
  const bool isCompassRunning = positioning.Compass && positioning.LocationService &&
                                positioning.LocationService->Status() == LocationServiceStatus::Running;
  return isCompassRunning ? std::optional(heading) : std::nullopt;
}

void GnssManager::TriggerEvent(Event event, bool logAsTrace) {
  // The text is built before the event is handled, so it names the state in which the event
  // arrived. With logAsTrace, the throttle is not asked at all.
  const auto shouldLog = [&] { return _logThrottle.ShouldLog(Format("{0} in {1}", event, _fsm.GetCurrentState())); };
  _fsm.TriggerEvent(event, logAsTrace || !shouldLog());
}

void GnssManager::LogThrottled(const std::string& line) {
  _logThrottle.ShouldLog(line) ? _log->LogInfo(line) : _log->LogTrace(line);
}

GnssData GnssManager::ReadGnss() {
  if (_currentGnssData.IsValid() && IsFixRecent()) return _currentGnssData;
  RequestConnection();
  return InvalidFixAtCompany();
}

// True if the current fix was measured in the last 14 s, for which the phone's path is stored. Also true for 2 s after
// a new fix has arrived, because the fix may look older if the phone's clock is wrong.
bool GnssManager::IsFixRecent() const {
  constexpr double MAX_FIX_AGE = 14, MAX_SECONDS_SINCE_ARRIVAL = 2;  // seconds
  const double now = CurrentClock().MonotonicSeconds();
  // A fix measured at 100 s is recent until 114 s. If the network time runs 60 s ahead, a fix that
  // arrives at 100 s seems to be measured at 40 s, yet it is accepted until 102 s.
  return now < _currentGnssData.MeasuredAt + MAX_FIX_AGE || now < _lastFixArrivedAt + MAX_SECONDS_SINCE_ARRIVAL;
}

// Sets the time at which the fix was measured. If a source only repeats its last fix, the time stays as it was.
void GnssManager::SetMeasurementTime(GnssData& data) {
  const auto& fixTime = data.MetaInfo.Gga.FixTime;
  // The new fix is compared with _currentGnssData, so this must run before ReceiveData() stores it
  // there. A fix without a timestamp counts as new each time.
  const bool isFixRepeated = fixTime && fixTime == _currentGnssData.MetaInfo.Gga.FixTime &&
                             data.Latitude == _currentGnssData.Latitude && data.Longitude == _currentGnssData.Longitude;
  if (!isFixRepeated) _lastFixArrivedAt = CurrentClock().MonotonicSeconds();
  // The age comes from UTC times, but the result is in monotonic time: a fix that arrives at 500 s
  // and is 2 s old gets 498 s.
  data.MeasuredAt =
      isFixRepeated ? _currentGnssData.MeasuredAt : _lastFixArrivedAt - FixAgeSeconds(data, _ntpProvider.Get());
}

void GnssManager::RequestConnection() {
  // The flag is set in the last condition, so a call that is blocked by a missing mode does not
  // use up the single request. It prevents a second event while the state is still Initialization.
  if (_mustWaitForMode || !_fsm.IsInState(State::Initialization) || std::exchange(_isConnectionRequested, true)) return;
  TriggerEvent(Event::ConnectingRequested);
}

RoutineOf<GnssData> GnssManager::ReadGnssWithTimeout() { return ReadGnssWithTimeout(_timings.WaitValidDataForSeconds); }

RoutineOf<GnssData> GnssManager::ReadGnssWithTimeout(int timeoutSeconds) {
  return WaitForValidFix(this, timeoutSeconds);
}

RoutineOf<GnssData> GnssManager::WaitForValidFix(Ref<GnssManager> manager, int timeoutSeconds) {
  // The first read also requests the connection. With a timeout of 7 s there are up to 7 waits and
  // 8 reads; with 0 there is one read and no wait.
  GnssData fix = manager->ReadGnss();
  const bool hasAnyProvider =
      manager->HasProvider(manager->_mainFactory) || manager->HasProvider(manager->_spareFactory);
  for (int elapsedSeconds = 0; hasAnyProvider && elapsedSeconds < timeoutSeconds && !fix.IsValid(); ++elapsedSeconds) {
    co_yield Seconds{1};
    fix = manager->ReadGnss();
  }
  co_yield fix;
}

bool GnssManager::HasProvider(const std::shared_ptr<IGnssProviderFactory>& factory) const {
  return factory && factory->HasProvider(_settings.GnssMode, _settings.ExternalGnssProviderDetails);
}

// Plans the next attempt to connect: at once if some paired devices have not been tried yet, otherwise after
// ReconnectionTimeoutSeconds.
void GnssManager::PlanReconnection() {
  LogThrottled("FSM ACTION Plan reconnection.");
  // With three devices, _nextDeviceIndex goes from 0 to 1 and 2 without a delay; at 3 the
  // remainder is 0, and the pause begins. With fewer than two devices, the index stays as it is.
  const bool hasNextDevice = _pairedDevices.size() > 1 && ++_nextDeviceIndex % _pairedDevices.size() != 0;
  StartTimer(std::string(RECONNECTION_TIMER), hasNextDevice ? 0 : _timings.ReconnectionTimeoutSeconds,
             [this] { TriggerEvent(Event::ConnectToGnssByTimeoutRequested); });
}

// Stops and destroys the old provider before the new one is created, because both may use the same plug-in.
void GnssManager::CreateProvider(ProviderSlot slot) {
  LogThrottled("FSM ACTION Init connection state.");
  LogThrottled(Format("Settings applied, gnssMode {0}, external gnss provider details {1}.", _settings.GnssMode,
                      _settings.ExternalGnssProviderDetails));
  _isProviderUpToDate = true;
  // This also sets UsedSlot to None. The slot is set again after a provider exists, so a null
  // provider or an exception leaves None, and RequestPairedDevices() reports a failure.
  StopProvider();
  try {
    const auto& factory = slot == ProviderSlot::Main ? _mainFactory : _spareFactory;
    if (!factory) throw std::logic_error("Init should be called before positions are read.");
    auto provider = factory->CreateGnssProvider(_settings.GnssMode, _settings.ExternalGnssProviderDetails, this);
    if (!provider) return;
    _sourceConnection.Provider = std::make_unique<GnssProviderContractValidator>(std::move(provider));
    _sourceConnection.UsedSlot = slot;
  } catch (...) {
    // Without a provider, RequestPairedDevices() will trigger FailedToGetDevices.
    _log->LogException(std::current_exception());
  }
}

void GnssManager::StopProvider() {
  // The member is emptied first, so code that runs during the stop finds no connection. The local
  // variable destroys the provider on return, even if StopListenDevice() throws.
  const SourceConnection connectionToStop = std::exchange(_sourceConnection, {});
  _currentGnssData = GnssData::InvalidData(0, 0);  // the fix of the old source is out of date now
  if (!connectionToStop.Provider) return;
  _log->LogTrace("Stop and dispose");
  try {
    connectionToStop.Provider->StopListenDevice();
  } catch (...) {
    _log->LogException(std::current_exception());
  }
}

void GnssManager::RequestPairedDevices() {
  LogThrottled("FSM ACTION Get Devices.");
  if (_sourceConnection.UsedSlot == ProviderSlot::None) {
    LogThrottled("None connection slot is used.");
    TriggerEvent(Event::FailedToGetDevices);
    return;
  }
  // The list is cleared only if there is a provider. If the spare source has none, the devices of
  // the main source remain, and PlanReconnection() can count them.
  _pairedDevices.clear();
  try {
    _sourceConnection.Provider->GetGnssDevicesAsync(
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
    // An exception counts as a failure, because the state machine would otherwise wait here for an
    // answer that may not come.
    TriggerEvent(Event::FailedToGetDevices);
  }
}

// Selects the next paired device. Once a device has sent data, only this device is selected until the settings change.
// Otherwise, a lost connection could lead to a colleague's receiver.
void GnssManager::SelectDeviceForConnection() {
  LogThrottled("FSM ACTION Select Device For Connection.");
  if (!_workingReceiverId.empty())
    std::erase_if(_pairedDevices, [&](const GnssDeviceInfo& device) { return device.Id != _workingReceiverId; });
  // The list is also empty if the working receiver is no longer paired. The check must precede the
  // remainder below, which would divide by zero.
  if (_pairedDevices.empty()) {
    LogThrottled("No paired devices.");
    TriggerEvent(Event::FailedToSelectDevice);
    return;
  }
  // Brings the device whose turn it is to the front: with an index of 1, A, B, C becomes B, C, A.
  // The remainder keeps the offset in range if the list has become shorter.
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
    _sourceConnection.Provider->StartListenDeviceAsync(
        _selectedDevice.Id,
        [this](const std::string& deviceName, const std::string& address) {
          _connectedDevice = {address, deviceName};
          LogThrottled(Format("Connection success, device id '{0}', '{1}'.", address, deviceName));
          TriggerEvent(Event::DeviceConnected);
        },
        [this](const ErrorReason& reason) {
          LogThrottled(Format("Connection to devices failed: {0}.", reason.ErrorMessage));
          // In Connected, this failure means a lost connection and starts a new search, so
          // ReadGnss() must not return the old fix any more.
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
  // A device that sends raw data is a receiver, too, even if it has no position yet.
  const bool isDeviceReceiver = data.IsValid() || !data.MetaInfo.RawData.empty();
  // After a change of the mode, the old provider may still send data. If its receiver were noted
  // then, the next search would be limited to that old device.
  if (isDeviceReceiver && _isProviderUpToDate) _workingReceiverId = _selectedDevice.Id;
  if (data.IsValid()) {
    if (_ntpProvider) {
      // OnFix() comes first, because the fix may correct the clock whose time the next two steps
      // use to check the timestamp and to compute the age.
      _ntpProvider->OnFix(data);
      CorrectFixTime(data, *_ntpProvider);
    }
    SetMeasurementTime(data);
    _currentGnssData = data;
    // Each valid fix is stored above at its full rate, but an event follows at most every 0.1 s.
    // While connected, these regular events are logged as traces.
    if (_validDataBuffer.UpdateData(data)) TriggerEvent(Event::ValidDataReceived, IsConnected());
  } else if (_invalidDataBuffer.UpdateData(data)) {
    // Invalid data leaves _currentGnssData alone, so ReadGnss() can return the last fix until it
    // is too old.
    TriggerEvent(Event::InvalidDataReceived);
  }
}

void GnssManager::StartValidationTimeout() {
  LogThrottled("FSM ACTION Register validation timeout.");
  StartTimer(std::string(VALIDATION_TIMER), _timings.DataValidationTimeoutSeconds,
             [this] { TriggerEvent(Event::FailedToConnectDevice); });
}

void GnssManager::StopValidationTimeout() {
  LogThrottled("FSM ACTION Unregister validation timeout.");
  CancelTimer(VALIDATION_TIMER);
}

void GnssManager::EnterConnectedState() {
  LogThrottled("FSM ACTION Treat as connected.");
  TriggerEvent(Event::Connected);
}

void GnssManager::StartConnectionCheck() {
  LogThrottled("FSM ACTION Register reconnecting checking.");
  const double checkPeriod = _timings.CheckingReconnectionTimeoutSeconds;
  StartTimer(std::string(CONNECTION_CHECK_TIMER), checkPeriod, checkPeriod,
             [this] { TriggerEvent(Event::CheckIfReconnectingRequiredRequested); });
  _sourceConnection.Device = _connectedDevice;
}

void GnssManager::StopConnectionCheck() {
  LogThrottled("FSM ACTION Unregister reconnecting checking.");
  CancelTimer(CONNECTION_CHECK_TIMER);
}

void GnssManager::NotifyAboutConnection() {
  if (GetStatus() == GnssStatus::ConnectedExternal && _notificationManager)
    _notificationManager->ShowNotification(
        NotificationType::Info, Format(Localise("SystemMessages/connected_to_gnss_device"), GetConnectedDevice().Name));
  OnStatusChanged.Invoke(GetStatus());
}

void GnssManager::ClearFixAndDevice() {
  LogThrottled("FSM ACTION Mark data as invalid.");
  _currentGnssData = GnssData::InvalidData(0, 0);
  _sourceConnection.Device.reset();
}

void GnssManager::ReconnectIfRequired() {
  LogThrottled("FSM ACTION Check if reconnection required.");
  const bool usesMainProvider = _sourceConnection.UsedSlot == ProviderSlot::Main;
  // Time in the background must not count as a gap. If the last event was 300 s ago but the app
  // has been in the foreground for 3 s, the result is 3 s, below a limit of 7 s.
  const double secondsWithoutFix = std::min(CurrentClock().MonotonicSeconds() - _validDataBuffer.LastEventAt,
                                            Engine::Current().SecondsInForeground());
  const bool isFixOverdue = secondsWithoutFix > _timings.DataValidationTimeoutSeconds;
  // A new mode comes first, even if fixes arrive. The spare source is left at the first check,
  // even if it works, to give the main source another chance; if that fails, the search leads back
  // to the spare source.
  if (!_isProviderUpToDate)
    TriggerEvent(Event::ReconnectionToMainRequested);
  else if (isFixOverdue && usesMainProvider)
    TriggerEvent(Event::ReconnectionToSpareRequested);
  else if (!usesMainProvider)
    TriggerEvent(Event::ReconnectionToMainRequested);
}

void GnssManager::PublishValidFix() {
  constexpr std::string_view LOG_LINE = "FSM ACTION Store valid data.";
  IsConnected() ? _log->LogTrace(LOG_LINE) : _log->LogInfo(LOG_LINE);
  // The event may be handled after more data has arrived, so this takes the newest fix. The buffer
  // is filled by then, because UpdateData() stores before the event is raised.
  _currentGnssData = *_validDataBuffer.Data;
  OnNewGnss.Invoke(_currentGnssData);
}

void GnssManager::LogInvalidData() {
  LogThrottled("FSM ACTION Log invalid data.");
  LogThrottled("Data isn't valid.");
}

void GnssManager::SetModeForNextProvider() {
  _logThrottle = {};
  LogThrottled("FSM ACTION Change gnss mode.");
  _timings = Timings();
  // Must run before _settings is overwritten. If the mode changes from A to B to C in a row, the
  // second change finds the flag false and keeps A, the mode of the running provider.
  if (_isProviderUpToDate) _previousGnssMode = _settings.GnssMode;
  if (_requestedSettings != _settings) _workingReceiverId.clear();
  _settings = _requestedSettings;
  // Even if the settings are the same as before, this makes the next check reconnect.
  _isProviderUpToDate = false;
}

}  // namespace plom
