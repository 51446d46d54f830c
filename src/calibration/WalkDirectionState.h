// What the walk of a calibration has brought so far: the way as the receiver and as the camera saw it, and how well a
// straight line tells each.
#pragma once

#include <deque>

#include "DirectionDetectorMath.h"
#include "GeoCoordinate.h"
#include "GnssMetaInfo.h"
#include "Guid.h"

namespace plom {

enum class BearingQuality { Good, Fine, Bad, Error };  // below 1, 2 and 5 degrees, and beyond
PLOM_DESCRIBE_ENUM(BearingQuality, Good, Fine, Bad, Error)

// Degrees clockwise from north, metres, and samples. Scene points are x and z.
struct WalkDirectionState {
  static constexpr double BEARING_ERROR_LIMIT = 1;  // degrees, unless told otherwise

  bool IsValid = false;
  std::string GnssDeviceId;
  std::string GnssDeviceName;
  double HorizontalAccuracy = 0;
  GnssFixMode FixMode = GnssFixMode::Undefined;
  std::string InvalidReason = "Initial state";
  double Azimuth = 0;  // of the camera's sight; not brought back into any range
  double Bearing = 0;
  double BearingError = 0;
  double BearingDistanceRms = 0;
  double BearingSigmaError = 0;
  double BearingAccuracy = 0;
  plom::BearingQuality BearingQuality = plom::BearingQuality::Good;
  float LastCameraDirection = 0;
  double CameraBearing = 0;  // in the scene's axes
  double CameraBearingError = 0;
  double CameraBearingDistanceRms = 0;
  double CameraBearingSigmaError = 0;
  double CameraBearingAccuracy = 0;
  plom::BearingQuality CameraBearingQuality = plom::BearingQuality::Good;
  double Hertz = 1;  // new places a second, at least 1
  double MaxHertz = 1;
  double HertzWithoutRounding = 0;
  std::optional<GeoCoordinate> OriginGeoPosition;
  GeoCoordinate LastGeoPosition;
  std::optional<Vector2d> OriginCameraPosition;
  Vector2d LastCameraPosition;
  std::deque<GeoCoordinate> GeoPositions;
  std::deque<Vector2d> LocalPositions;  // the same, east and north of the first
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
  UtcTime Now() const;  // counted from the start, whatever becomes of the phone's clock meanwhile

  void AddPosition(const GeoCoordinate& geoPosition, const Vector2d& localPosition);
  void AddCameraPosition(const Vector2d& cameraPosition);
  void AddTimeDetectedPosition(UtcTime time);
  void CalculateHertz();
  void CountElements();
  void SetInvalid(std::string reason);
  // From the lines through both tracks; the yaw is the camera's. Valid when nothing speaks against it.
  void Update(const DirectionDetectorMath::Result& bearing, const DirectionDetectorMath::Result& cameraBearing,
              float cameraYaw, double bearingErrorLimit);
  double WorstAccuracy() const { return std::max(BearingAccuracy, CameraBearingAccuracy); }

  // The newest of a queue, as many as the last ten metres at walking pace brought.
  template <class T>
  std::vector<T> GetRangeElements(const std::deque<T>& queue) const {
    return {queue.end() - GetCountElementsForProcessing(queue.size()), queue.end()};
  }
  int GetCountElementsForProcessing(std::size_t length) const;

 private:
  double _startSeconds;  // monotonic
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
