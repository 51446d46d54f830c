/*
 * Flattens a location report into a list of keys and texts, in the order in which the values are
 * added. Two local helpers do the conversion: one formats ordinary values, the other handles times
 * that may be missing. The nested records of the fix lose their structure here, so their keys
 * carry the name of the record as a prefix.
 */
#include "LocationReport.h"

#include "GeoCoordinateJson.h"
#include "TimeOfDay.h"

namespace plom {
namespace {

// Puts the whole list under one key: {3, 17} becomes "3,17", and an empty list becomes an empty
// text.
std::string JoinSatelliteNumbers(const std::vector<int>& satellites) {
  std::vector<std::string> numbers;
  for (const int satellite : satellites) numbers.push_back(std::to_string(satellite));
  return Join(numbers, ",");
}

}  // namespace

JsonMap<std::string> GetUserLocationInformation(const LocationReport& report) {
  JsonMap<std::string> textsByKey;
  // Appends without looking for an existing key, so each key must be used only once below.
  const auto addValue = [&](const char* key, const FormatArgument& value) {
    textsByKey.emplace_back(key, Format("{0}", value));
  };
  // A missing time still gets its key, with an empty text, so the set of keys is the same in each
  // report.
  const auto addTime = [&](const char* key, const std::optional<Duration>& time) {
    textsByKey.emplace_back(key, time ? DurationText(*time) : "");
  };
  const GnssData& fix = report.Fix;
  const GnssMetaInfo& metaInfo = fix.MetaInfo;
  const Vector3& position = report.WorldPosition;

  addValue("Location", report.UserLocation);
  addValue("WorldPosition", Format("({0:G4}, {1:G4}, {2:G4})", position.x, position.y, position.z));
  addValue("Bearing", report.Heading);
  addValue("GnssId", report.Device.Id);
  addValue("GnssName", report.Device.Name);
  // The mode is sent twice: here as its number, and below formatted as the enum value itself.
  addValue("GnssModeValue", static_cast<int>(report.GnssMode));
  addValue("GnssMode", report.GnssMode);
  // This is the compass heading, in spite of the key. "Bearing" above is the heading by the
  // rotation of the scene.
  addValue("GnssBearing", report.CompassHeading);
  // A fix without an altitude shows 0 here, so 0 may mean either sea level or unknown.
  addValue("GnssLocation", GeoCoordinate(fix.Latitude, fix.Longitude, fix.Altitude.value_or(0)));
  addValue("GnssIsValid", metaInfo.IsValid);
  addValue("GnssHorizontalAccuracy", metaInfo.HorizontalAccuracy);
  addValue("GnssVerticalAccuracy", metaInfo.VerticalAccuracy);
  addValue("GnssHrms", metaInfo.Hrms);
  addValue("GnssVrms", metaInfo.Vrms);
  addValue("Gnss3Drms", metaInfo.ThreeDrms);
  addValue("GnssProviderName", metaInfo.ProviderName);
  addValue("GnssRawData", metaInfo.RawData);
  addValue("GnssIsEstimatedAccuracy", metaInfo.IsEstimatedAccuracy);
  // The month comes first: 03/04 is 4 March.
  addValue("GnssDataCreationTimeUtc", FormatTime(fix.CreationTimeUtc, "MM/dd/yyyy HH:mm:ss.ff"));
  // The location after the antenna offset has been applied. "GnssLocation" above is the fix
  // without it.
  addValue("GnssLocationWithOffset", ToJson(report.PhoneLocationByFix));
  addValue("AntennaPositionOffset", ToJson(report.AntennaPositionOffset));

  addTime("GnssGgaFixTime", metaInfo.Gga.FixTime);
  addValue("GnssGgaLatitude", metaInfo.Gga.Latitude);
  addValue("GnssGgaLongitude", metaInfo.Gga.Longitude);
  addValue("GnssGgaQuality", metaInfo.Gga.Quality);
  addValue("GnssGgaNumberOfSatellites", metaInfo.Gga.NumberOfSatellites);
  addValue("GnssGgaHdop", metaInfo.Gga.Hdop);
  addValue("GnssGgaAltitude", metaInfo.Gga.Altitude);
  addValue("GnssGgaAltitudeUnits", metaInfo.Gga.AltitudeUnits);
  addValue("GnssGgaHeightOfGeoid", metaInfo.Gga.HeightOfGeoid);
  addValue("GnssGgaHeightOfGeoidUnits", metaInfo.Gga.HeightOfGeoidUnits);
  addTime("GnssGgaTimeSinceLastDgpsUpdate", metaInfo.Gga.TimeSinceLastDgpsUpdate);
  addValue("GnssGgaDgpsStationId", metaInfo.Gga.DgpsStationId);

  addValue("GnssGsaGpsMode", metaInfo.Gsa.GpsMode);
  addValue("GnssGsaFixMode", metaInfo.Gsa.FixMode);
  addValue("GnssGsaSVs", JoinSatelliteNumbers(metaInfo.Gsa.SVs));
  addValue("GnssGsaPdop", metaInfo.Gsa.Pdop);
  // The GGA record has its own Hdop, so only the prefix keeps the two keys apart.
  addValue("GnssGsaHdop", metaInfo.Gsa.Hdop);
  addValue("GnssGsaVdop", metaInfo.Gsa.Vdop);

  addTime("GnssGstFixTime", metaInfo.Gst.FixTime);
  addValue("GnssGstRms", metaInfo.Gst.Rms);
  addValue("GnssGstSemiMajorError", metaInfo.Gst.SemiMajorError);
  addValue("GnssGstSemiMinorError", metaInfo.Gst.SemiMinorError);
  addValue("GnssGstErrorOrientation", metaInfo.Gst.ErrorOrientation);
  addValue("GnssGstSigmaLatitudeError", metaInfo.Gst.SigmaLatitudeError);
  addValue("GnssGstSigmaLongitudeError", metaInfo.Gst.SigmaLongitudeError);
  addValue("GnssGstSigmaHeightError", metaInfo.Gst.SigmaHeightError);

  addValue("GnssVtgTrueTrackDegrees", metaInfo.Vtg.TrueTrackDegrees);
  addValue("GnssVtgMagneticTrackDegrees", metaInfo.Vtg.MagneticTrackDegrees);
  addValue("GnssVtgGroundSpeedKnots", metaInfo.Vtg.GroundSpeedKnots);
  // Both speeds are copied from the record. Neither is calculated from the other here.
  addValue("GnssVtgGroundSpeedKilometersPerHour", metaInfo.Vtg.GroundSpeedKilometersPerHour);
  return textsByKey;
}

}  // namespace plom
