/*
 * Collects the samples of a walk and computes from them the camera's heading and its accuracy. The
 * times of new positions give Hertz, Hertz decides how many of the newest positions count, and the
 * highest rate so far limits how many are kept. CalculateHertz() therefore has to run before
 * Update(), which also needs at least one stored local position. Update() judges its own result
 * and leaves the reason for a rejection in InvalidReason.
 */
#include "WalkDirectionState.h"

#include "Clock.h"

namespace plom {
namespace {

constexpr std::size_t QUEUE_MAX_LENGTH = 400;
constexpr double CAMERA_HERTZ = 40;
constexpr double POSITIONS_PER_MAX_WALKING_METERS_PER_HERTZ = 10;
constexpr double VALID_POSITION_OFFSET = 1e-7;  // degrees; nearer positions do not count as new
constexpr double MAX_SAMPLE_AGE_SECONDS = 10;   // of DetectedPositionTimes
constexpr int MIN_WALK_DISTANCE = 3;            // metres

// Returns the number of samples in ten seconds. In this time, a user walks about ten metres. Rounds halves to even.
int SamplesInTenSeconds(double hertz) {
  return static_cast<int>(std::nearbyint(hertz * POSITIONS_PER_MAX_WALKING_METERS_PER_HERTZ));
}

// Removes at most one element, so a queue stays within maxLength only while that limit does not
// fall. The limit must not be 0, since pop_front() needs an element.
template <class T>
void AddToQueue(std::deque<T>& queue, T value, std::size_t maxLength) {
  if (maxLength <= queue.size()) queue.pop_front();
  queue.push_back(std::move(value));
}

double DistanceInDegrees(const GeoCoordinate& a, const GeoCoordinate& b) {
  return std::hypot(a.Latitude - b.Latitude, a.Longitude - b.Longitude);
}

// Both functions estimate the error of a bearing in degrees from the error of the line fit. The coefficients were
// measured on many walks.
double GetSigmaError(double methodError, double hertz) {
  // Divides by the square root of the rate, so four times the rate halves the result. A fit error
  // of 0.01 at 1 Hz gives 0.787 here and 0.085 in GetTrueness().
  return (methodError * -2.13838 + 0.0002) / -0.02693 / std::sqrt(hertz);
}
double GetTrueness(double methodError, double hertz) {
  return (methodError * -0.23159 + 0.00002) / -0.02693 / std::sqrt(hertz);
}

// The limits are exclusive, so exactly 1 counts as Fine. NaN fails each comparison and ends up as
// Error.
BearingQuality GetBearingQuality(double accuracy) {
  return accuracy < 1   ? BearingQuality::Good
         : accuracy < 2 ? BearingQuality::Fine
         : accuracy < 5 ? BearingQuality::Bad
                        : BearingQuality::Error;
}

// Turns 270 into -90 and 180 into -180; smaller angles stay as they are.
float From360To180(float angle) { return angle < 180 ? angle : angle - 360; }

}  // namespace

WalkDirectionState::WalkDirectionState()
    : StartDetection(CurrentClock().UtcNow()), _detectionStartedAt(CurrentClock().MonotonicSeconds()) {}

UtcTime WalkDirectionState::Now() const {
  return AddSeconds(StartDetection, CurrentClock().MonotonicSeconds() - _detectionStartedAt);
}

// The range follows the current rate, while the capacity of the queues follows MaxHertz. After a
// drop from 5 Hz to 2 Hz, 50 positions may be stored, but only the newest 20 are used.
int WalkDirectionState::GetCountElementsForProcessing(std::size_t length) const {
  return std::min(SamplesInTenSeconds(Hertz), static_cast<int>(length));
}

void WalkDirectionState::AddPosition(const GeoCoordinate& geoPosition, const Vector2d& localPosition) {
  // Until a position is stored, the comparison is with a default GeoCoordinate, so a first
  // position equal to that is ignored too.
  const GeoCoordinate lastPosition = GeoPositions.empty() ? GeoCoordinate() : GeoPositions.back();
  if (DistanceInDegrees(lastPosition, geoPosition) < VALID_POSITION_OFFSET) return;
  const std::size_t queueCapacity = std::min(static_cast<std::size_t>(SamplesInTenSeconds(MaxHertz)), QUEUE_MAX_LENGTH);
  // Both queues grow and drop together, so equal indices belong to the same position.
  AddToQueue(GeoPositions, geoPosition, queueCapacity);
  AddToQueue(LocalPositions, localPosition, queueCapacity);
}

void WalkDirectionState::AddCameraPosition(const Vector2d& cameraPosition) {
  if (!CameraPositions.empty() && CameraPositions.back() == cameraPosition) return;
  AddToQueue(CameraPositions, cameraPosition, QUEUE_MAX_LENGTH);
}

void WalkDirectionState::AddTimeDetectedPosition(UtcTime time) {
  const std::size_t queueCapacity = std::min(static_cast<std::size_t>(SamplesInTenSeconds(MaxHertz)), QUEUE_MAX_LENGTH);
  const bool isQueueFull = queueCapacity <= DetectedPositionTimes.size();
  if (isQueueFull ||
      (!DetectedPositionTimes.empty() && SecondsBetween(DetectedPositionTimes.front(), time) >= MAX_SAMPLE_AGE_SECONDS))
    DetectedPositionTimes.pop_front();
  DetectedPositionTimes.push_back(time);
}

void WalkDirectionState::CalculateHertz() {
  float positionsPerSecond = 1;
  if (DetectedPositionTimes.size() >= 2) {
    const double seconds = SecondsBetween(DetectedPositionTimes.front(), DetectedPositionTimes.back());
    positionsPerSecond = static_cast<float>(1 / (seconds / static_cast<double>(DetectedPositionTimes.size())));
  }
  // A rate of 0.5 gives a Hertz of 1, while HertzWithoutRounding keeps 0.5. MaxHertz only rises
  // here, so the capacity of the queues does not shrink when the receiver slows down.
  Hertz = std::max(double(positionsPerSecond), 1.0);
  HertzWithoutRounding = positionsPerSecond;
  MaxHertz = std::max(MaxHertz, double(positionsPerSecond));
}

// Adding samples does not update these counts, so this has to run after the queues and Hertz have
// changed.
void WalkDirectionState::CountQueueElements() {
  CameraPositionsCountForProcessing = CameraPositionsCount = static_cast<int>(CameraPositions.size());
  GeoPositionsCountForProcessing = GetCountElementsForProcessing(GeoPositions.size());
  LocalPositionsForProcessing = GetCountElementsForProcessing(LocalPositions.size());
  DetectedPositionTimesCount = static_cast<int>(DetectedPositionTimes.size());
  GeoPositionsCount = static_cast<int>(GeoPositions.size());
  LocalPositionsCount = static_cast<int>(LocalPositions.size());
}

void WalkDirectionState::SetInvalid(std::string reason) {
  IsValid = false;
  InvalidReason = std::move(reason);
}

void WalkDirectionState::Update(const DirectionDetectorMath::Result& bearing,
                                const DirectionDetectorMath::Result& cameraBearing, float cameraYaw,
                                double bearingErrorLimit) {
  IsValid = true;
  InvalidReason.clear();
  Bearing = bearing.Value;
  BearingError = bearing.Error;
  BearingDistanceRms = bearing.DistanceRms;
  BearingSigmaError = GetSigmaError(BearingError, Hertz);
  // A fit error of 0.01 at 1 Hz gives 2 * 0.787 + 0.085 = 1.66 degrees, which is Fine; at 4 Hz it
  // gives 0.83, which is Good.
  BearingAccuracy = 2 * BearingSigmaError + GetTrueness(BearingError, Hertz);
  BearingQuality = GetBearingQuality(BearingAccuracy);
  CameraBearing = cameraBearing.Value;
  CameraBearingError = cameraBearing.Error;
  CameraBearingDistanceRms = cameraBearing.DistanceRms;
  CameraBearingSigmaError = GetSigmaError(CameraBearingError, CAMERA_HERTZ);
  CameraBearingAccuracy = 2 * CameraBearingSigmaError + GetTrueness(CameraBearingError, CAMERA_HERTZ);
  CameraBearingQuality = GetBearingQuality(CameraBearingAccuracy);
  LastCameraDirection = From360To180(cameraYaw);
  // Both bearings describe the same walk, so their difference is the turn between the world's z
  // axis and north. With a bearing of 90, a camera bearing of 30 and a yaw of 10, the azimuth is
  // 90 + (10 - 30) = 70.
  Azimuth = Bearing + (double(LastCameraDirection) - CameraBearing);

  const auto walkedPositions = GetRangeElements(LocalPositions);
  const double walkedDistance = Vector2d::Distance(walkedPositions.front(), walkedPositions.back());
  // The first failed test supplies the reason, and the computed values stay in place. Being
  // negated, the last test also rejects a NaN from WorstAccuracy().
  if (std::isnan(Bearing))
    SetInvalid("Bearing is NaN");
  else if (std::isinf(Bearing))
    SetInvalid("Bearing is Infinity");
  else if (walkedDistance < MIN_WALK_DISTANCE)
    SetInvalid(Format("Passed distance should be more then {0}, passed {1}", MIN_WALK_DISTANCE, walkedDistance));
  else if (!(WorstAccuracy() < bearingErrorLimit))
    SetInvalid(Format("Bearing accuracy too big {0}, should be less then {1}", WorstAccuracy(), bearingErrorLimit));
}

}  // namespace plom
