#include "PositionAccuracyManager.h"

#include <array>

#include "Clock.h"
#include "ExecutionContext.h"
#include "GnssDataExtensions.h"
#include "GpsUtils.h"
#include "Scene.h"

namespace plom {
namespace {

constexpr std::string_view RATING_TIMER = "AccuracyProcessing";

// True if a and b are less than this number of metres apart, both from north to south and from east to west.
bool AreCloserThan(const GeoCoordinate& a, const GeoCoordinate& b, double metres) {
  const Enu offset = GpsUtils::GeodeticToEnu(a.Latitude, a.Longitude, 0, b.Latitude, b.Longitude, 0);
  return std::abs(offset.North) < metres && std::abs(offset.East) < metres;
}

}  // namespace

PositionAccuracyManager::PositionAccuracyManager() : _log(LogManager::GetLogger<PositionAccuracyManager>()) {}

void PositionAccuracyManager::OnFirstFrame() {
  _gnssManager = &SingletonOf<GnssManager>();
  _userLocationManager = &SingletonOf<UserLocationManager>();
  _phoneLocator = &SingletonOf<PhoneLocator>();
  _trackingWatch = &SingletonOf<TrackingWatch>();
  StartAccuracyDetection();
  _gnssManager->OnNewGnss.AddListener(this, &PositionAccuracyManager::OnNewFix);
  StartTimer("MeasureDistanceWithoutFix", 1, 1, [this] { MeasureDistanceWithoutFix(); });
}

void PositionAccuracyManager::StartAccuracyDetection() {
  constexpr double FIRST_DELAY_SECONDS = 0.25, PERIOD_SECONDS = 1;
  StartTimer(std::string(RATING_TIMER), FIRST_DELAY_SECONDS, PERIOD_SECONDS, [this] { AccuracyProcessing(); });
}

void PositionAccuracyManager::StopAccuracyDetection() { CancelTimer(RATING_TIMER); }

void PositionAccuracyManager::ResetAccuracy() {
  _log->LogInfo("Reset accuracy state.");
  _stateQueue.clear();
  SetPositionState(AccuracyState::Undetectable);
}

void PositionAccuracyManager::MarkPositionUncertain() {
  _isPositionUncertain = true;
  ResetAccuracy();
}

void PositionAccuracyManager::MarkSceneUncertain() {
  _isHeadingUncertain = true;
  MarkPositionUncertain();
}

void PositionAccuracyManager::MarkPositionReliable() {
  _wasPositionEverReliable = true;
  _isPositionUncertain = false;
  _metresWalkedWithoutFix = 0;
  _stepStartPosition.reset();
  if (_phoneLocator) _phoneLocator->OnLocationConfirmed(_userLocationManager->GetUserLocation());
}

void PositionAccuracyManager::MarkHeadingReliable() {
  _wasHeadingEverReliable = true;
  _isHeadingUncertain = false;
}

void PositionAccuracyManager::MarkSceneReliable() {
  MarkPositionReliable();
  MarkHeadingReliable();
}

bool PositionAccuracyManager::IsSceneUncertain() const {
  return _isPositionUncertain || _isHeadingUncertain || HasSceneDrifted() || HasLostTracking();
}

bool PositionAccuracyManager::IsHeadingReliable() const {
  return _wasHeadingEverReliable && !_isHeadingUncertain && !HasSceneDrifted() && !HasLostTracking();
}

bool PositionAccuracyManager::HasLostTracking() const {
  constexpr double MIN_TRACKING_LOSS = 1;  // seconds; shorter losses are ignored
  return _trackingWatch && _trackingWatch->SecondsSinceTrackingLoss() > MIN_TRACKING_LOSS;
}

bool PositionAccuracyManager::UsesInternalReceiver() const {
  return _gnssManager && _gnssManager->GetGnssMode() == GnssMode::Internal;
}

bool PositionAccuracyManager::HasSceneDrifted() const {
  return _currentState == AccuracyState::ErrorAccuracy && _gnssManager &&
         _gnssManager->GetGnssMode() != GnssMode::ExternalOnly;
}

bool PositionAccuracyManager::HasUserWalkedWithoutFix() const {
  constexpr double MAX_WALK_WITHOUT_FIX = 20;  // metres
  return !UsesInternalReceiver() && _metresWalkedWithoutFix >= MAX_WALK_WITHOUT_FIX;
}

// Ignores old fixes, because some sources repeat their last fix until they have a new one.
void PositionAccuracyManager::OnNewFix(const GnssData& fix) {
  constexpr double MAX_FIX_AGE = 10;  // seconds
  if (CurrentClock().MonotonicSeconds() - fix.MeasuredAt > MAX_FIX_AGE) return;
  _metresWalkedWithoutFix = 0;
  _stepStartPosition.reset();
}

void PositionAccuracyManager::MeasureDistanceWithoutFix() {
  constexpr double MIN_WALKED_STEP = 2;  // metres; ignores movements of the hand
  if (_wasPositionEverReliable && !_isPositionUncertain && !HasSceneDrifted())
    _phoneLocator->CompareReceiverPositionWith(_userLocationManager->GetUserLocation());
  // In the mode ExternalOnly, the scene stays at the receiver. So if the receiver was left behind, the user's position
  // in the scene is uncertain.
  if (_gnssManager->GetGnssMode() == GnssMode::ExternalOnly && _phoneLocator->IsReceiverLeftBehind() &&
      !_isPositionUncertain)
    MarkPositionUncertain();
  if (UsesInternalReceiver()) _metresWalkedWithoutFix = 0;
  if (UsesInternalReceiver() || _trackingWatch->IsTrackingLost()) return _stepStartPosition.reset();
  const GeoCoordinate userPosition = _userLocationManager->GetUserLocation();
  const double stepDistance =
      _stepStartPosition ? GpsUtils::GetDistance(*_stepStartPosition, userPosition) : MIN_WALKED_STEP;
  if (stepDistance < MIN_WALKED_STEP) return;
  if (_stepStartPosition) _metresWalkedWithoutFix += stepDistance;
  _stepStartPosition = userPosition;
}

void PositionAccuracyManager::SetPositionState(AccuracyState newAccuracyState) {
  _log->LogInfoFormat("Change state to {0}", newAccuracyState);
  _currentState = newAccuracyState;
  OnPositionStateChangedEvent.Invoke(newAccuracyState);
}

void PositionAccuracyManager::AccuracyProcessing() {
  constexpr std::size_t REQUIRED_SIZE = 10;
  const auto sessionProperties = SessionProperties();
  Guid companyId;
  CompanyPtr company;
  if (!_gnssManager || !sessionProperties || !sessionProperties->TryGetProperty("ActiveCompanyId", companyId) ||
      !sessionProperties->TryGetProperty("ActiveCompany", company) || !company || _trackingWatch->IsTrackingLost())
    return;
  if (_phoneLocator->IsReceiverLeftBehind() || _phoneLocator->MustIgnoreReceiver()) return DiscardRatings(*company);
  const GnssData fix = _gnssManager->ReadGnss();
  const AccuracyState rating = RateSceneByFix(fix, *company);
  // A fix that matches the scene confirms the scene's position. Exceptions:
  // - The fix was measured before the last interruption of tracking.
  // - The scene's position has never been reliable. Then calibration may have placed the scene by this fix.
  if (rating == AccuracyState::NormalAccuracy && _wasPositionEverReliable &&
      fix.MeasuredAt > _trackingWatch->TrackedSince())
    MarkPositionReliable();
  const bool isRatingConclusive = rating == AccuracyState::ErrorAccuracy || !UsesInternalReceiver();
  _stateQueue.push_back(isRatingConclusive ? rating : AccuracyState::Undetectable);
  if (_stateQueue.size() < REQUIRED_SIZE) {
    _log->LogTraceFormat("State queue too small, count {0}.", _stateQueue.size());
    return;
  }
  UpdateState();
  if (!_stateQueue.empty()) _stateQueue.pop_front();  // a listener may have cleared the queue
}

// Deletes the last ratings, because they may be wrong: perhaps the receiver was left behind some seconds ago, or the
// user has corrected the position since. Also resets the state, unless the scene has drifted and the last fix beside
// the user still shows this drift.
void PositionAccuracyManager::DiscardRatings(const CompanyViewModel& company) {
  if (_stateQueue.empty()) return;
  if (!_phoneLocator->MustIgnoreReceiver() && HasSceneDrifted() &&
      RateSceneByFix(_gnssManager->ReadGnss(), company) == AccuracyState::ErrorAccuracy)
    _stateQueue.clear();
  else
    ResetAccuracy();
}

void PositionAccuracyManager::UpdateState() {
  constexpr double THRESHOLD = 0.2;
  std::array<double, EnumEntries<AccuracyState>().size()> stateRatios{};
  std::vector<std::string> ratioTexts;
  for (const auto& [state, stateName] : EnumEntries<AccuracyState>()) {
    const auto ratingCount = std::count(_stateQueue.begin(), _stateQueue.end(), state);
    const double stateRatio = static_cast<double>(ratingCount) / static_cast<double>(_stateQueue.size());
    stateRatios[static_cast<std::size_t>(state)] = stateRatio;
    ratioTexts.push_back(Format("{0}: {1}", stateName, stateRatio));
  }
  _log->LogTraceFormat("Ratio table {0}.", Join(ratioTexts, ","));

  const auto highestRatio = std::max_element(stateRatios.begin(), stateRatios.end());
  const auto mostFrequentState = static_cast<AccuracyState>(highestRatio - stateRatios.begin());
  if (mostFrequentState == _currentState)
    _log->LogTraceFormat("State is the same {0}.", mostFrequentState);
  else if (*highestRatio > stateRatios[static_cast<std::size_t>(_currentState)] + THRESHOLD)
    SetPositionState(mostFrequentState);
}

AccuracyState PositionAccuracyManager::RateSceneByFix(const GnssData& gnssData, const CompanyViewModel& company) const {
  using enum AccuracyState;
  const double sufficientAccuracy = company.SufficientAccuracy, allowedError = company.AllowedAccuracyCalculationError;
  if (!gnssData.IsValid()) {
    _log->LogTraceFormat("State {0}. Gnss data isn't valid.", Undetectable);
    return Undetectable;
  }
  // Ignores the height, because many sources have none.
  const GeoCoordinate fixLocation =
      _phoneLocator->LocatePhone(gnssData, _userLocationManager->GetUserRotation()).IgnoreAltitude();
  const GeoCoordinate sceneLocation = _userLocationManager->GetUserLocation().IgnoreAltitude();
  const double fixAccuracy = gnssData.MetaInfo.HorizontalAccuracyOrStub(),
               distanceWalked = _phoneLocator->MaxUserMovementSince(gnssData);
  if (fixAccuracy > sufficientAccuracy) {
    // A poor fix cannot confirm the scene's position, but it can show that the position is wrong.
    if (GpsUtils::GetDistance(fixLocation, sceneLocation) > MaxFixError(gnssData) + distanceWalked) {
      _log->LogTraceFormat("State {0}.", ErrorAccuracy);
      return ErrorAccuracy;
    }
    _log->LogTraceFormat("State {0}. Device's accuracy isn't enough, device's accuracy {1}, sufficient accuracy {2}",
                         Undetectable, gnssData.MetaInfo.HorizontalAccuracy, sufficientAccuracy);
    return Undetectable;
  }
  _log->LogTraceFormat("Gnss coordinates from device {0}, gnss coordinates from user location manger {1}.", fixLocation,
                       sceneLocation);
  if (_isHeadingUncertain && AreCloserThan(fixLocation, sceneLocation, allowedError)) {
    _log->LogTraceFormat("State {0}. The heading of the scene is uncertain.", Undetectable);
    return Undetectable;
  }
  if (AreCloserThan(fixLocation, sceneLocation, sufficientAccuracy)) {
    _log->LogTraceFormat("State {0}. Gnss coordinates within sufficient accuracy {1}.", NormalAccuracy,
                         sufficientAccuracy);
    return NormalAccuracy;
  }
  if (AreCloserThan(fixLocation, sceneLocation, allowedError + distanceWalked)) {
    _log->LogTraceFormat("State {0}. Gnss coordinates within allowed calculation error. {1}.", WarningAccuracy,
                         allowedError);
    return WarningAccuracy;
  }
  _log->LogTraceFormat("State {0}.", ErrorAccuracy);
  return ErrorAccuracy;
}

}  // namespace plom
