#include "GnssDataExtensions.h"

#include "Clock.h"
#include "GpsUtils.h"

namespace plom {

GeoCoordinate ToGeoCoordinate(const GnssData& data) { return {data.Latitude, data.Longitude, data.Altitude}; }

GeoCoordinate CalculateCoordinateNow(const GnssData& data, const ITimeMachine& timeMachine,
                                     const Vector3& cameraPosition) {
  return CalculateCoordinateNow(data, timeMachine, CurrentClock().UtcNow(), cameraPosition);
}

GeoCoordinate CalculateCoordinateNow(const GnssData& data, const ITimeMachine& timeMachine, UtcTime currentDateTime,
                                     const Vector3& cameraPosition) {
  const GeoCoordinate place = ToGeoCoordinate(data);
  const auto& fixTime = data.MetaInfo.Gga.FixTime;
  if (!fixTime) return place;
  return timeMachine.CalculateCoordinateNow(place, FormFixTime(currentDateTime, *fixTime), cameraPosition);
}

GeoCoordinate CalculatePhoneNow(const GnssData& data, const ITimeMachine& timeMachine,
                                const IAntennaOffsetDetector& antenna, const SceneObject& camera, double userBearing) {
  const GeoCoordinate place = ToGeoCoordinate(data);
  const auto& fixTime = data.MetaInfo.Gga.FixTime;
  const auto then =
      fixTime ? timeMachine.GetPositionAndRotationAtTime(FormFixTime(CurrentClock().UtcNow(), *fixTime)) : std::nullopt;
  if (!then) return antenna.ApplyOffset(place, userBearing);
  const double north = camera.Heading() - userBearing;
  const Vector3 way = FromEuler({0, -north, 0}) * (camera.Position() - then->Position);
  return antenna.ApplyOffset(place, then->Heading - north) +
         GpsUtils::ConvertMetersToGeodetic(way.z, way.x, way.y, place.Latitude);
}

UtcTime EstimateFixTime(const GnssData& data, const INtpProvider& ntpProvider) {
  const auto& fixTime = data.MetaInfo.Gga.FixTime;
  return fixTime ? FormFixTime(ntpProvider.GetNetworkTime(), *fixTime)
                 : ntpProvider.ToNetworkTime(data.CreationTimeUtc);
}

void CorrectFixTime(GnssData& data, const INtpProvider& ntpProvider) {
  constexpr double FARTHEST_AHEAD = 1;  // seconds
  auto& fixTime = data.MetaInfo.Gga.FixTime;
  const UtcTime arrival = ntpProvider.ToNetworkTime(data.CreationTimeUtc);
  if (fixTime && SecondsBetween(arrival, FormFixTime(arrival, *fixTime)) > FARTHEST_AHEAD)
    fixTime = arrival - std::chrono::floor<std::chrono::days>(arrival);
}

UtcTime FormFixTime(UtcTime currentDateTime, Duration fixTime) {
  constexpr std::chrono::days DAY(1);
  const UtcTime today = std::chrono::floor<std::chrono::days>(currentDateTime) + fixTime;
  if (today - currentDateTime > DAY / 2.0) return today - DAY;
  if (currentDateTime - today > DAY / 2.0) return today + DAY;
  return today;
}

}  // namespace plom
