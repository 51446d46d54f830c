#include "PhoneLocator.h"

#include "Clock.h"
#include "ExpectGiven.h"
#include "GnssDataExtensions.h"
#include "GpsUtils.h"
#include "SceneExtensions.h"

namespace plom {

void PhoneLocator::Init(const INtpProvider* networkTime, std::shared_ptr<const ITimeMachine> timeMachine,
                        std::shared_ptr<const IAntennaOffsetDetector> antenna) {
  ExpectGiven(networkTime, "networkTime");
  ExpectGiven(timeMachine, "timeMachine");
  ExpectGiven(antenna, "antenna");
  _networkTime = networkTime;
  _timeMachine = std::move(timeMachine);
  _antenna = std::move(antenna);
}

GeoCoordinate PhoneLocator::PhoneNow(const GnssData& fix, double userBearing) const {
  const GeoCoordinate place = ToGeoCoordinate(fix);
  if (!_timeMachine) return place;
  const auto& fixTime = fix.MetaInfo.Gga.FixTime;
  const auto then =
      fixTime ? _timeMachine->GetPositionAndRotationAtTime(FormFixTime(_networkTime->GetNetworkTime(), *fixTime))
              : std::nullopt;
  if (!then) return _antenna->ApplyOffset(place, userBearing);
  const SceneObject& camera = MainCamera();
  const double north = camera.Heading() - userBearing;
  const Vector3 way = FromEuler({0, -north, 0}) * (camera.Position() - then->Position);
  return _antenna->ApplyOffset(place, then->Heading - north) +
         GpsUtils::ConvertMetersToGeodetic(way.z, way.x, way.y, place.Latitude);
}

double PhoneLocator::MeasuredAt(const GnssData& fix) const {
  const double age = _networkTime ? SecondsBetween(EstimateFixTime(fix, *_networkTime), _networkTime->GetNetworkTime())
                                  : SecondsBetween(fix.CreationTimeUtc, CurrentClock().UtcNow());
  return CurrentClock().MonotonicSeconds() - age;
}

GeoCoordinate PhoneLocator::AntennaNow(const GnssData& fix) const {
  if (!_timeMachine) return ToGeoCoordinate(fix);
  return CalculateCoordinateNow(fix, *_timeMachine, _networkTime->GetNetworkTime(), MainCamera().Position());
}

}  // namespace plom
