#include "OwnPlace.h"

#include "GpsUtils.h"
#include "PositionAccuracyManager.h"
#include "Scene.h"

namespace plom {

OwnPlace FindOwnPlace() {
  constexpr double SURE = 4;  // times its accuracy
  const auto& user = SingletonOf<UserLocationManager>();
  const GeoCoordinate believed = user.GetUserLocation();
  const auto* accuracy = FindComponent<PositionAccuracyManager>();
  if (!accuracy || !accuracy->IsSceneDoubtful()) return {believed, {}};
  const GnssData fix = SingletonOf<IGnssManager>().ReadGnss();
  if (!fix.IsValid()) return {believed, {}};
  const GeoCoordinate measured = SingletonOf<PhoneLocator>().PhoneNow(fix, user.GetUserRotation());
  const bool isElsewhere = GpsUtils::GetDistance(measured, believed) > SURE * fix.MetaInfo.HorizontalAccuracyOrStub();
  return isElsewhere ? OwnPlace{measured, fix} : OwnPlace{believed, {}};
}

}  // namespace plom
