/*
 * Gives a fix a date, an age, a position and a maximum error. A receiver reports just the time of
 * day, so FormFixTime() adds the date for EstimateFixTime() and CorrectFixTime(), and
 * FixAgeSeconds() builds on EstimateFixTime().
 */
#include "GnssDataExtensions.h"

#include "Clock.h"

namespace plom {

GeoCoordinate ToGeoCoordinate(const GnssData& data) { return {data.Latitude, data.Longitude, data.Altitude}; }

UtcTime EstimateFixTime(const GnssData& data, const INtpProvider& ntpProvider) {
  const auto& fixTime = data.MetaInfo.Gga.FixTime;
  return fixTime ? FormFixTime(ntpProvider.GetNetworkTime(), *fixTime)
                 : ntpProvider.ToNetworkTime(data.CreationTimeUtc);
}

double FixAgeSeconds(const GnssData& data, const INtpProvider* ntpProvider) {
  return ntpProvider ? SecondsBetween(EstimateFixTime(data, *ntpProvider), ntpProvider->GetNetworkTime())
                     : SecondsBetween(data.CreationTimeUtc, CurrentClock().UtcNow());
}

double MaxFixError(const GnssData& data) {
  constexpr double ACCURACY_FACTOR = 4;  // the maximum error is this many times the accuracy
  return ACCURACY_FACTOR * data.MetaInfo.HorizontalAccuracyOrStub();
}

void CorrectFixTime(GnssData& data, const INtpProvider& ntpProvider) {
  constexpr double MAX_SECONDS_AHEAD = 1;
  auto& fixTime = data.MetaInfo.Gga.FixTime;
  const UtcTime arrivalTime = ntpProvider.ToNetworkTime(data.CreationTimeUtc);
  // A fix cannot be measured after it has arrived, so a later timestamp is replaced; an earlier
  // one may be a real delay and stays.
  if (fixTime && SecondsBetween(arrivalTime, FormFixTime(arrivalTime, *fixTime)) > MAX_SECONDS_AHEAD)
    fixTime = arrivalTime - std::chrono::floor<std::chrono::days>(arrivalTime);
}

UtcTime FormFixTime(UtcTime currentDateTime, Duration fixTime) {
  constexpr std::chrono::days DAY(1);
  const UtcTime fixTimeToday = std::chrono::floor<std::chrono::days>(currentDateTime) + fixTime;
  // At 00:00:05, a fix time of 23:59:58 first lands almost 24 h ahead, so one day is taken off.
  if (fixTimeToday - currentDateTime > DAY / 2.0) return fixTimeToday - DAY;
  if (currentDateTime - fixTimeToday > DAY / 2.0) return fixTimeToday + DAY;
  return fixTimeToday;
}

}  // namespace plom
