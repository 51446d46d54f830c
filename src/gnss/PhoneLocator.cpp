#include "PhoneLocator.h"

#include "Clock.h"
#include "ExpectGiven.h"
#include "GnssDataExtensions.h"
#include "GpsUtils.h"
#include "SceneExtensions.h"

namespace plom {

void PhoneLocator::Init(std::shared_ptr<const ITimeMachine> timeMachine,
                        std::shared_ptr<const IAntennaOffsetDetector> antenna) {
  ExpectGiven(timeMachine, "timeMachine");
  ExpectGiven(antenna, "antenna");
  _timeMachine = std::move(timeMachine);
  _antenna = std::move(antenna);
}

GeoCoordinate PhoneLocator::PhoneNow(const GnssData& fix, double userBearing) const {
  const GeoCoordinate place = ToGeoCoordinate(fix);
  if (!_timeMachine) return place;
  const auto& fixTime = fix.MetaInfo.Gga.FixTime;
  const auto then = fixTime ? _timeMachine->GetPositionAndRotationAtTime(FormFixTime(CurrentClock().UtcNow(), *fixTime))
                            : std::nullopt;
  if (!then) return _antenna->ApplyOffset(place, userBearing);
  const SceneObject& camera = MainCamera();
  const double north = camera.Heading() - userBearing;
  const Vector3 way = FromEuler({0, -north, 0}) * (camera.Position() - then->Position);
  return _antenna->ApplyOffset(place, then->Heading - north) +
         GpsUtils::ConvertMetersToGeodetic(way.z, way.x, way.y, place.Latitude);
}

GeoCoordinate PhoneLocator::AntennaNow(const GnssData& fix) const {
  return _timeMachine ? CalculateCoordinateNow(fix, *_timeMachine, MainCamera().Position()) : ToGeoCoordinate(fix);
}

}  // namespace plom
