// Samples and results of the calibration by walking: the path measured by the receiver and by the camera, and how well
// a straight line fits each of them.
#pragma once

#include <deque>

#include "DirectionDetectorMath.h"
#include "GeoCoordinate.h"
#include "GnssMetaInfo.h"
#include "Guid.h"

namespace plom {

enum class BearingQuality { Good, Fine, Bad, Error };  // accuracy below 1 degree, below 2, below 5, or worse
PLOM_DESCRIBE_ENUM(BearingQuality, Good, Fine, Bad, Error)

// Units: degrees clockwise from north, metres, numbers of samples. Camera positions are x and z in the world.
struct WalkDirectionState {
  static constexpr double BEARING_ERROR_LIMIT = 1;  // degrees; the default limit

  bool IsValid = false;
  std::string GnssDeviceId;
  std::string GnssDeviceName;
  double HorizontalAccuracy = 0;
  GnssFixMode FixMode = GnssFixMode::Undefined;
  std::string InvalidReason = "Initial state";
  double Azimuth = 0;  // heading of the camera, not normalised to a range
  double Bearing = 0;
  double BearingError = 0;  // ratio, see DirectionDetectorMath::Result
  double BearingDistanceRms = 0;
  double BearingSigmaError = 0;
  double BearingAccuracy = 0;
  plom::BearingQuality BearingQuality = plom::BearingQuality::Good;
  float LastCameraDirection = 0;
  double CameraBearing = 0;       // clockwise from the world's z axis
  double CameraBearingError = 0;  // ratio, like BearingError
  double CameraBearingDistanceRms = 0;
  double CameraBearingSigmaError = 0;
  double CameraBearingAccuracy = 0;
  plom::BearingQuality CameraBearingQuality = plom::BearingQuality::Good;
  double Hertz = 1;  // new positions per second, at least 1
  double MaxHertz = 1;
  double HertzWithoutRounding = 0;
  std::optional<GeoCoordinate> OriginGeoPosition;
  GeoCoordinate LastGeoPosition;
  std::optional<Vector2d> OriginCameraPosition;
  Vector2d LastCameraPosition;
  std::deque<GeoCoordinate> GeoPositions;
  std::deque<Vector2d> LocalPositions;  // GeoPositions in metres east and north of OriginGeoPosition
  std::deque<Vector2d> CameraPositions;
  std::deque<UtcTime> DetectedPositionTimes;
  int CameraPositionsCountForProcessing = 0;
  int GeoPositionsCountForProcessing = 0;
  int LocalPositionsForProcessing = 0;
  int DetectedPositionTimesCount = 0;
  int CameraPositionsCount = 0;
  int GeoPositionsCount = 0;
  int LocalPositionsCount = 0;
  Guid CalibrationSessionId = Guid::New();
  UtcTime StartDetection;
  UtcTime EndDetection;

  WalkDirectionState();
  UtcTime Now() const;  // StartDetection plus the elapsed time, even if the phone's clock is changed

  void AddPosition(const GeoCoordinate& geoPosition, const Vector2d& localPosition);
  void AddCameraPosition(const Vector2d& cameraPosition);
  void AddTimeDetectedPosition(UtcTime time);
  void CalculateHertz();
  void CountQueueElements();
  void SetInvalid(std::string reason);
  // Computes the azimuth from the bearings of both paths and the camera's yaw. The result is invalid if the bearing is
  // not a finite number, the path is too short, or the accuracy is not better than the limit.
  void Update(const DirectionDetectorMath::Result& bearing, const DirectionDetectorMath::Result& cameraBearing,
              float cameraYaw, double bearingErrorLimit);
  double WorstAccuracy() const { return std::max(BearingAccuracy, CameraBearingAccuracy); }

  // Returns the newest elements of a queue: up to the number of new positions that the receiver measures in ten
  // seconds.
  template <class T>
  std::vector<T> GetRangeElements(const std::deque<T>& queue) const {
    return {queue.end() - GetCountElementsForProcessing(queue.size()), queue.end()};
  }
  // Returns how many elements GetRangeElements() returns for a queue of this length.
  int GetCountElementsForProcessing(std::size_t length) const;

 private:
  double _detectionStartedAt;  // time of StartDetection, in monotonic seconds
};
PLOM_DESCRIBE(WalkDirectionState, IsValid, GnssDeviceId, GnssDeviceName, HorizontalAccuracy, FixMode, InvalidReason,
              Azimuth, Bearing, BearingError, BearingDistanceRms, BearingSigmaError, BearingAccuracy, BearingQuality,
              LastCameraDirection, CameraBearing, CameraBearingError, CameraBearingDistanceRms, CameraBearingSigmaError,
              CameraBearingAccuracy, CameraBearingQuality, Hertz, MaxHertz, HertzWithoutRounding, OriginGeoPosition,
              LastGeoPosition, OriginCameraPosition, LastCameraPosition, GeoPositions, LocalPositions, CameraPositions,
              DetectedPositionTimes, CameraPositionsCountForProcessing, GeoPositionsCountForProcessing,
              LocalPositionsForProcessing, DetectedPositionTimesCount, CameraPositionsCount, GeoPositionsCount,
              LocalPositionsCount, CalibrationSessionId, StartDetection, EndDetection)

}  // namespace plom
