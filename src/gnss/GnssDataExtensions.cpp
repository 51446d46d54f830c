#include "GnssDataExtensions.h"

#include "Clock.h"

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
  if (const auto& fixTime = data.MetaInfo.Gga.FixTime) {
    const auto then = timeMachine.GetPositionAndRotationAtTime(FormFixTime(CurrentClock().UtcNow(), *fixTime));
    if (then) userBearing -= camera.Heading() - then->Heading;
  }
  return antenna.ApplyOffset(CalculateCoordinateNow(data, timeMachine, camera.Position()), userBearing);
}

UtcTime EstimateFixTime(const GnssData& data, const INtpProvider& ntpProvider) {
  const auto& fixTime = data.MetaInfo.Gga.FixTime;
  return fixTime ? FormFixTime(CurrentClock().UtcNow(), *fixTime) : ntpProvider.ToNetworkTime(data.CreationTimeUtc);
}

UtcTime FormFixTime(UtcTime currentDateTime, Duration fixTime) {
  constexpr std::chrono::days DAY(1);
  const UtcTime today = std::chrono::floor<std::chrono::days>(currentDateTime) + fixTime;
  if (today - currentDateTime > DAY / 2.0) return today - DAY;
  if (currentDateTime - today > DAY / 2.0) return today + DAY;
  return today;
}

}  // namespace plom
