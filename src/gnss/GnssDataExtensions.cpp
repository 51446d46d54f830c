#include "GnssDataExtensions.h"

#include "Clock.h"

namespace plom {

GeoCoordinate ToGeoCoordinate(const GnssData& data) { return {data.Latitude, data.Longitude, data.Altitude}; }

UtcTime EstimateFixTime(const GnssData& data, const INtpProvider& ntpProvider) {
  const auto& fixTime = data.MetaInfo.Gga.FixTime;
  return fixTime ? FormFixTime(ntpProvider.GetNetworkTime(), *fixTime)
                 : ntpProvider.ToNetworkTime(data.CreationTimeUtc);
}

double AgeOf(const GnssData& data, const INtpProvider* ntpProvider) {
  return ntpProvider ? SecondsBetween(EstimateFixTime(data, *ntpProvider), ntpProvider->GetNetworkTime())
                     : SecondsBetween(data.CreationTimeUtc, CurrentClock().UtcNow());
}

double ErrorBound(const GnssData& data) {
  constexpr double ACCURACY_FACTOR = 4;  // the maximum error is this many times the accuracy
  return ACCURACY_FACTOR * data.MetaInfo.HorizontalAccuracyOrStub();
}

void CorrectFixTime(GnssData& data, const INtpProvider& ntpProvider) {
  constexpr double MAX_SECONDS_AHEAD = 1;
  auto& fixTime = data.MetaInfo.Gga.FixTime;
  const UtcTime arrival = ntpProvider.ToNetworkTime(data.CreationTimeUtc);
  if (fixTime && SecondsBetween(arrival, FormFixTime(arrival, *fixTime)) > MAX_SECONDS_AHEAD)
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
