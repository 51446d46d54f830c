#include "PositionAccuracyManager.h"

#include <array>

#include "Clock.h"
#include "ExecutionContext.h"
#include "GnssDataExtensions.h"
#include "GpsUtils.h"
#include "Scene.h"

namespace plom {
namespace {

constexpr std::string_view TIMER = "AccuracyProcessing";

// Each way, north and east: a degree of longitude is half as long in the north as at the equator.
bool IsWithin(const GeoCoordinate& a, const GeoCoordinate& b, double metres) {
  const Enu way = GpsUtils::GeodeticToEnu(a.Latitude, a.Longitude, 0, b.Latitude, b.Longitude, 0);
  return std::abs(way.North) < metres && std::abs(way.East) < metres;
}

}  // namespace

PositionAccuracyManager::PositionAccuracyManager() : _log(LogManager::GetLogger<PositionAccuracyManager>()) {}

void PositionAccuracyManager::OnFirstFrame() {
  _gnssManager = &SingletonOf<GnssManager>();
  _userLocationManager = &SingletonOf<UserLocationManager>();
  _phoneLocator = &SingletonOf<PhoneLocator>();
  _tracking = &SingletonOf<TrackingWatch>();
  StartAccuracyDetection();
  _gnssManager->OnNewGnss.AddListener(this, &PositionAccuracyManager::OnFix);
  StartTimer("FollowUser", 1, 1, [this] { FollowUser(); });
}

void PositionAccuracyManager::StartAccuracyDetection() {
  constexpr double FIRST_DELAY_SECONDS = 0.25, PERIOD_SECONDS = 1;
  StartTimer(std::string(TIMER), FIRST_DELAY_SECONDS, PERIOD_SECONDS, [this] { AccuracyProcessing(); });
}

void PositionAccuracyManager::StopAccuracyDetection() { CancelTimer(TIMER); }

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

void PositionAccuracyManager::TrustPlace() {
  _isPlaceKnown = true;
  _isPositionUncertain = false;
  _metresInSilence = 0;
  _followedTo.reset();
  if (_phoneLocator) _phoneLocator->OnLocationConfirmed(_userLocationManager->GetUserLocation());
}

void PositionAccuracyManager::TrustHeading() {
  _isHeadingSet = true;
  _isHeadingUncertain = false;
}

void PositionAccuracyManager::TrustScene() {
  TrustPlace();
  TrustHeading();
}

bool PositionAccuracyManager::IsSceneUncertain() const {
  return _isPositionUncertain || _isHeadingUncertain || HasSceneDrifted() || IsTrackingGone();
}

bool PositionAccuracyManager::IsHeadingKnown() const {
  return _isHeadingSet && !_isHeadingUncertain && !HasSceneDrifted() && !IsTrackingGone();
}

bool PositionAccuracyManager::IsTrackingGone() const {
  constexpr double SHORTEST_LOSS = 1;  // seconds
  return _tracking && _tracking->SecondsLost() > SHORTEST_LOSS;
}

bool PositionAccuracyManager::IsWithoutReceiver() const {
  return _gnssManager && _gnssManager->GetGnssMode() == GnssMode::Internal;
}

bool PositionAccuracyManager::HasSceneDrifted() const {
  return _currentState == AccuracyState::ErrorAccuracy && _gnssManager &&
         _gnssManager->GetGnssMode() != GnssMode::ExternalOnly;
}

bool PositionAccuracyManager::IsReceiverSilent() const {
  constexpr double LONGEST_WAY = 20;  // metres
  return !IsWithoutReceiver() && _metresInSilence >= LONGEST_WAY;
}

// Some sources repeat their last fix as long as they have no other.
void PositionAccuracyManager::OnFix(const GnssData& fix) {
  constexpr double LONGEST_SILENCE = 10;  // seconds
  if (CurrentClock().MonotonicSeconds() - fix.MeasuredAt > LONGEST_SILENCE) return;
  _metresInSilence = 0;
  _followedTo.reset();
}

void PositionAccuracyManager::FollowUser() {
  constexpr double STEP = 2;  // metres: who stands still moves his hands
  if (_isPlaceKnown && !_isPositionUncertain && !HasSceneDrifted())
    _phoneLocator->CompareReceiverWith(_userLocationManager->GetUserLocation());
  // A scene that relies on the receiver alone stays with it.
  if (_gnssManager->GetGnssMode() == GnssMode::ExternalOnly && _phoneLocator->IsReceiverLeftBehind() &&
      !_isPositionUncertain)
    MarkPositionUncertain();
  if (IsWithoutReceiver()) _metresInSilence = 0;
  if (IsWithoutReceiver() || _tracking->IsLost()) return _followedTo.reset();
  const GeoCoordinate place = _userLocationManager->GetUserLocation();
  const double way = _followedTo ? GpsUtils::GetDistance(*_followedTo, place) : STEP;
  if (way < STEP) return;
  if (_followedTo) _metresInSilence += way;
  _followedTo = place;
}

void PositionAccuracyManager::SetPositionState(AccuracyState newAccuracyState) {
  _log->LogInfoFormat("Change state to {0}", newAccuracyState);
  _currentState = newAccuracyState;
  OnPositionStateChangedEvent.Invoke(newAccuracyState);
}

void PositionAccuracyManager::AccuracyProcessing() {
  constexpr std::size_t REQUIRED_SIZE = 10;
  const auto session = SessionProperties();
  Guid companyId;
  CompanyPtr company;
  if (!_gnssManager || !session || !session->TryGetProperty("ActiveCompanyId", companyId) ||
      !session->TryGetProperty("ActiveCompany", company) || !company || _tracking->IsLost())
    return;
  if (_phoneLocator->IsReceiverLeftBehind() || _phoneLocator->IsReceiverOverridden()) return StopJudging(*company);
  const GnssData fix = _gnssManager->ReadGnss();
  const AccuracyState state = GetState(fix, *company);
  // Else the map has put it at the fix, or a late one lies by chance where he has gone on unseen.
  if (state == AccuracyState::NormalAccuracy && _isPlaceKnown && fix.MeasuredAt > _tracking->TrackedSince())
    TrustPlace();
  const bool isJudged = state == AccuracyState::ErrorAccuracy || !IsWithoutReceiver();
  _stateQueue.push_back(isJudged ? state : AccuracyState::Undetectable);
  if (_stateQueue.size() < REQUIRED_SIZE) {
    _log->LogTraceFormat("State queue too small, count {0}.", _stateQueue.size());
    return;
  }
  DecideState();
  if (!_stateQueue.empty()) _stateQueue.pop_front();  // whoever heard of the change may have reset it
}

// The receiver may have told something wrong already while its user went away from it, or before he told his place. But
// a scene that had left him when he had it with him has not come back.
void PositionAccuracyManager::StopJudging(const CompanyViewModel& company) {
  if (_stateQueue.empty()) return;
  if (!_phoneLocator->IsReceiverOverridden() && HasSceneDrifted() &&
      GetState(_gnssManager->ReadGnss(), company) == AccuracyState::ErrorAccuracy)
    _stateQueue.clear();
  else
    ResetAccuracy();
}

void PositionAccuracyManager::DecideState() {
  constexpr double THRESHOLD = 0.2;
  std::array<double, EnumEntries<AccuracyState>().size()> ratios{};
  std::vector<std::string> entries;
  for (const auto& [state, name] : EnumEntries<AccuracyState>()) {
    const auto count = std::count(_stateQueue.begin(), _stateQueue.end(), state);
    const double ratio = static_cast<double>(count) / static_cast<double>(_stateQueue.size());
    ratios[static_cast<std::size_t>(state)] = ratio;
    entries.push_back(Format("{0}: {1}", name, ratio));
  }
  _log->LogTraceFormat("Ratio table {0}.", Join(entries, ","));

  const auto leader = std::max_element(ratios.begin(), ratios.end());  // the first of equal ones
  const auto leading = static_cast<AccuracyState>(leader - ratios.begin());
  if (leading == _currentState)
    _log->LogTraceFormat("State is the same {0}.", leading);
  else if (*leader > ratios[static_cast<std::size_t>(_currentState)] + THRESHOLD)
    SetPositionState(leading);
}

AccuracyState PositionAccuracyManager::GetState(const GnssData& gnssData, const CompanyViewModel& company) const {
  using enum AccuracyState;
  const double sufficient = company.SufficientAccuracy, allowed = company.AllowedAccuracyCalculationError;
  if (!gnssData.IsValid()) {
    _log->LogTraceFormat("State {0}. Gnss data isn't valid.", Undetectable);
    return Undetectable;
  }
  // Heights have no say: many a source has none.
  const GeoCoordinate measured =
      _phoneLocator->LocatePhone(gnssData, _userLocationManager->GetUserRotation()).IgnoreAltitude();
  const GeoCoordinate believed = _userLocationManager->GetUserLocation().IgnoreAltitude();
  const double accuracy = gnssData.MetaInfo.HorizontalAccuracyOrStub(),
               behind = _phoneLocator->MaxDistanceSince(gnssData);
  if (accuracy > sufficient) {
    // A poor fix cannot say that the scene is right, but it can say that it is wrong.
    if (GpsUtils::GetDistance(measured, believed) > ErrorBound(gnssData) + behind) {
      _log->LogTraceFormat("State {0}.", ErrorAccuracy);
      return ErrorAccuracy;
    }
    _log->LogTraceFormat("State {0}. Device's accuracy isn't enough, device's accuracy {1}, sufficient accuracy {2}",
                         Undetectable, gnssData.MetaInfo.HorizontalAccuracy, sufficient);
    return Undetectable;
  }
  _log->LogTraceFormat("Gnss coordinates from device {0}, gnss coordinates from user location manger {1}.", measured,
                       believed);
  if (_isHeadingUncertain && IsWithin(measured, believed, allowed)) {
    _log->LogTraceFormat("State {0}. Which way the scene is turned is not known.", Undetectable);
    return Undetectable;
  }
  if (IsWithin(measured, believed, sufficient)) {
    _log->LogTraceFormat("State {0}. Gnss coordinates within sufficient accuracy {1}.", NormalAccuracy, sufficient);
    return NormalAccuracy;
  }
  if (IsWithin(measured, believed, allowed + behind)) {
    _log->LogTraceFormat("State {0}. Gnss coordinates within allowed calculation error. {1}.", WarningAccuracy,
                         allowed);
    return WarningAccuracy;
  }
  _log->LogTraceFormat("State {0}.", ErrorAccuracy);
  return ErrorAccuracy;
}

}  // namespace plom
