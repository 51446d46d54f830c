/*
 * Polls the location provider while a panel is enabled and turns the fix into a status icon, a
 * device name and formatted texts. Enabling the component and calling Initialize() can happen in
 * either order, and the routine starts once both are done. A round of Update() waits for the data,
 * and Show() then chooses the icon and hands the data to the virtual SetGnssInfo(), which
 * DetailedAccuracyBubble extends with coordinates and height. A GnssDataDto without a valid
 * position is the common signal for "nothing to show".
 */
#include "AccuracyBubbles.h"

#include "Culture.h"
#include "Localisation.h"
#include "LogManager.h"
#include "MeasurementUnits.h"
#include "PositionAccuracyManager.h"
#include "Scene.h"
#include "Task.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr const char* NOT_APPLICABLE_DATA_TEXT = "N/A";
constexpr const char* NOT_VALID_DATA_TEXT = "...";

// Treats an accuracy of zero as a value that was not reported. NaN also counts as not reported,
// because its comparison is false.
bool IsAccuracyReported(double metres) {
  constexpr double ZERO_TOLERANCE = 1e-5;
  return std::abs(metres) > ZERO_TOLERANCE;
}

// Returns a length with its unit, such as "1.25m" or "4.10'". Large values have fewer decimals.
std::string LengthText(double metres, MeasurementSystem system) {
  // Without this check, a value outside the two systems would be shown as feet.
  if (system != MeasurementSystem::Metric && system != MeasurementSystem::Imperial)
    throw std::out_of_range("There is no such measurement system: system");
  const bool isMetric = system == MeasurementSystem::Metric;
  const double lengthInUnit = isMetric ? metres : MeterToFeetConverter(metres);
  // The decimals depend on the converted value, not on the metres. For example, 40 m gets one
  // decimal in the metric system, but as about 131 feet it gets none.
  const int decimals = lengthInUnit >= 100 ? 0 : std::abs(lengthInUnit) >= 10 ? 1 : 2;
  return FormatNumberForUser(lengthInUnit, decimals, decimals) + (isMetric ? "m" : "'");
}

std::string AccuracyText(double metres, MeasurementSystem system) {
  if (!IsAccuracyReported(metres) || metres >= GnssData::PRECISION_LIMIT) return NOT_APPLICABLE_DATA_TEXT;
  return "±" + LengthText(std::max(metres, AbstractAccuracyGnssIndicator::MIN_ACCURACY_VALUE), system);
}

}  // namespace

AbstractAccuracyGnssIndicator::AbstractAccuracyGnssIndicator()
    : _log(LogManager::GetLogger("AbstractAccuracyGnssIndicator")) {}

void AbstractAccuracyGnssIndicator::Initialize(std::shared_ptr<const LocationDataProvider> provider) {
  ThrowIfEmpty(provider, "provider");
  _locationDataProvider = std::move(provider);
  _locationDataProvider->Gnss().OnStatusChanged.AddListener(this, [this](GnssStatus) { ShowDeviceName(); });
  ShowDeviceName();
  // If the component was enabled before this call, OnEnabled() had no provider and started
  // nothing, so the routine is started here.
  if (IsActiveAndEnabled()) OnEnabled();
}

void AbstractAccuracyGnssIndicator::SetLocationProviderMode(LocationProviderMode mode) {
  _locationDataSource = mode;
  ShowDeviceName();
}

// Reads the provider, so Initialize() must have been called. The stored choice is not overwritten,
// and applies again once the GNSS mode is no longer ExternalOnly.
LocationProviderMode AbstractAccuracyGnssIndicator::GetLocationMode() const {
  return _locationDataProvider->Gnss().GetGnssMode() == GnssMode::ExternalOnly ? LocationProviderMode::Internal
                                                                               : _locationDataSource;
}

void AbstractAccuracyGnssIndicator::OnEnabled() {
  // Initialize() can call this method for a component that is already enabled, so the earlier
  // routine is stopped first. Otherwise two routines could update the same bubble.
  _updateRoutine.Stop();
  if (_locationDataProvider) _updateRoutine = StartRoutine(Update(this));
}

// The loop has no end of its own and runs until the handle is stopped. The location mode is read
// anew in each round, so a changed mode takes effect with the next request.
Routine AbstractAccuracyGnssIndicator::Update(AbstractAccuracyGnssIndicator* bubble) {
  while (true) {
    const auto gnssDataTask =
        AsTask(LocationDataProvider::GetGnssData(bubble->_locationDataProvider, bubble->GetLocationMode()));
    co_yield gnssDataTask.Run();
    try {
      // An exception from Result() or Show() is caught below, so one failed round does not end the
      // updates.
      bubble->Show(gnssDataTask.Result());
    } catch (...) {  // hides the last position, as it may be wrong by now
      bubble->_log->LogException(std::current_exception());
      bubble->ShowStatusIcon(AccuracyIndicator::LostConnection);
      bubble->SetGnssInfo({}, MeasurementSystem::Metric);
    }
    co_yield Seconds{UPDATE_RATE_SECONDS};
  }
}

void AbstractAccuracyGnssIndicator::Show(const GnssDataDto& gnssData) {
  ShowDeviceName();
  if (ChangeSourceButton)
    ChangeSourceButton->SetActive(_locationDataProvider->Gnss().GetGnssMode() != GnssMode::ExternalOnly);
  ShowStatusIcon(StatusIconFor(gnssData));
  // A valid fix is dropped while the receiver is disconnected, so that an old position does not
  // look current.
  SetGnssInfo(gnssData.IsValid && IsGnssConnected() ? gnssData : GnssDataDto(), _measurementSystem);
  // While the scene's position or heading is unreliable, shows "..." instead of the accuracy, also in the status icon.
  static Ref<PositionAccuracyManager> accuracyManager;  // cached, as FindComponent() is slow in a large scene
  // The reference is static and therefore shared by the bubbles. As long as no manager is found,
  // the search is repeated in the next round.
  if (!accuracyManager) accuracyManager = FindComponent<PositionAccuracyManager>();
  if (!gnssData.IsValid || !accuracyManager || !accuracyManager->IsSceneUncertain()) return;
  // These two calls must come after the normal icon and text have been set, because they replace
  // them.
  ShowStatusIcon(AccuracyIndicator::Validation);
  Accuracy->SetText(NOT_VALID_DATA_TEXT);
}

// Returns early without a provider, because SetLocationProviderMode() may be called before
// Initialize(). In MockMode the name of the connected device is not shown.
void AbstractAccuracyGnssIndicator::ShowDeviceName() {
  if (!DeviceName || !_locationDataProvider) return;
  const std::string deviceName = _locationDataProvider->Gnss().GetConnectedDevice().Name;
  DeviceName->SetText(GetLocationMode() == LocationProviderMode::MockMode ? Localise("Accuracy/mock_mode")
                      : EqualsIgnoreCase(deviceName, "internal device")   ? Localise("Accuracy/internal")
                                                                          : deviceName);
}

// The order of the checks decides the result. The internal receiver gets its own icon whatever its
// accuracy is, and an external fix of 0.05 m that is not trusted gets IsTrusted instead of Normal.
// For trusted external fixes, 0.15 m is still Normal, 0.5 m is Warning and 1 m is already Error.
AbstractAccuracyGnssIndicator::AccuracyIndicator AbstractAccuracyGnssIndicator::StatusIconFor(
    const GnssDataDto& gnssData) const {
  const double accuracy = gnssData.HorizontalAccuracy;
  if (!gnssData.IsValid || !IsGnssConnected()) return AccuracyIndicator::LostConnection;
  if (_locationDataProvider->Gnss().GetGnssMode() == GnssMode::Internal)
    return AccuracyIndicator::InternalDeviceConnectedIndicator;
  if (!IsAccuracyReported(accuracy)) return AccuracyIndicator::LostConnection;
  if (!gnssData.IsTrusted) return AccuracyIndicator::IsTrusted;
  if (accuracy <= NORMAL_ACCURACY_METERS) return AccuracyIndicator::Normal;
  return accuracy < WARNING_ACCURACY_METERS ? AccuracyIndicator::Warning : AccuracyIndicator::Error;
}

// The enum value is the index into StatusIcons, so Validation shows the icon at index 4. If the
// enum is reordered, the icons must be reordered too. Empty entries are skipped.
void AbstractAccuracyGnssIndicator::ShowStatusIcon(AccuracyIndicator indicator) {
  for (std::size_t i = 0; i < StatusIcons.size(); ++i)
    if (StatusIcons[i]) StatusIcons[i]->SetActive(i == static_cast<std::size_t>(indicator));
}

void AbstractAccuracyGnssIndicator::SetGnssInfo(const GnssDataDto& gnssData, MeasurementSystem system) {
  if (PositionDataContainer) PositionDataContainer->SetActive(gnssData.IsValid);
  if (LostConnectionMessage) LostConnectionMessage->SetActive(!gnssData.IsValid);
  Accuracy->SetText(gnssData.IsValid ? AccuracyText(gnssData.HorizontalAccuracy, system) : NOT_VALID_DATA_TEXT);
}

// For an invalid position the three texts keep their last values, while the base method hides
// PositionDataContainer.
void DetailedAccuracyBubble::SetGnssInfo(const GnssDataDto& gnssData, MeasurementSystem system) {
  // Seven decimals of a degree of latitude are steps of about 1 cm on the ground.
  constexpr int COORDINATE_DECIMALS = 7;
  AbstractAccuracyGnssIndicator::SetGnssInfo(gnssData, system);
  if (!gnssData.IsValid) return;
  Latitude->SetText(FormatNumberForUser(gnssData.Latitude, COORDINATE_DECIMALS, COORDINATE_DECIMALS) + "°");
  Longitude->SetText(FormatNumberForUser(gnssData.Longitude, COORDINATE_DECIMALS, COORDINATE_DECIMALS) + "°");
  Elevation->SetText(gnssData.Altitude && !std::isnan(*gnssData.Altitude) ? LengthText(*gnssData.Altitude, system)
                                                                          : NOT_APPLICABLE_DATA_TEXT);
}

}  // namespace plom
