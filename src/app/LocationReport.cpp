#include "LocationReport.h"

#include "GeoCoordinateJson.h"
#include "TimeOfDay.h"

namespace plom {
namespace {

std::string SatelliteList(const std::vector<int>& satellites) {
  std::vector<std::string> numbers;
  for (const int satellite : satellites) numbers.push_back(std::to_string(satellite));
  return Join(numbers, ",");
}

}  // namespace

JsonMap<std::string> GetUserLocationInformation(const LocationReport& report) {
  JsonMap<std::string> record;
  const auto add = [&](const char* key, const FormatArgument& value) {
    record.emplace_back(key, Format("{0}", value));
  };
  const auto addTime = [&](const char* key, const std::optional<Duration>& time) {
    record.emplace_back(key, time ? DurationText(*time) : "");
  };
  const GnssData& fix = report.Fix;
  const GnssMetaInfo& meta = fix.MetaInfo;
  const Vector3& position = report.WorldPosition;

  add("Location", report.UserLocation);
  add("WorldPosition", Format("({0:G4}, {1:G4}, {2:G4})", position.x, position.y, position.z));
  add("Bearing", report.Heading);
  add("GnssId", report.Device.Id);
  add("GnssName", report.Device.Name);
  add("GnssModeValue", static_cast<int>(report.GnssMode));
  add("GnssMode", report.GnssMode);
  add("GnssBearing", report.CompassHeading);
  add("GnssLocation", GeoCoordinate(fix.Latitude, fix.Longitude, fix.Altitude.value_or(0)));
  add("GnssIsValid", meta.IsValid);
  add("GnssHorizontalAccuracy", meta.HorizontalAccuracy);
  add("GnssVerticalAccuracy", meta.VerticalAccuracy);
  add("GnssHrms", meta.Hrms);
  add("GnssVrms", meta.Vrms);
  add("Gnss3Drms", meta.ThreeDrms);
  add("GnssProviderName", meta.ProviderName);
  add("GnssRawData", meta.RawData);
  add("GnssIsEstimatedAccuracy", meta.IsEstimatedAccuracy);
  add("GnssDataCreationTimeUtc", FormatTime(fix.CreationTimeUtc, "MM/dd/yyyy HH:mm:ss.ff"));
  add("GnssLocationWithOffset", ToJson(report.FixAtPhone));
  add("AntennaPositionOffset", ToJson(report.AntennaPositionOffset));

  addTime("GnssGgaFixTime", meta.Gga.FixTime);
  add("GnssGgaLatitude", meta.Gga.Latitude);
  add("GnssGgaLongitude", meta.Gga.Longitude);
  add("GnssGgaQuality", meta.Gga.Quality);
  add("GnssGgaNumberOfSatellites", meta.Gga.NumberOfSatellites);
  add("GnssGgaHdop", meta.Gga.Hdop);
  add("GnssGgaAltitude", meta.Gga.Altitude);
  add("GnssGgaAltitudeUnits", meta.Gga.AltitudeUnits);
  add("GnssGgaHeightOfGeoid", meta.Gga.HeightOfGeoid);
  add("GnssGgaHeightOfGeoidUnits", meta.Gga.HeightOfGeoidUnits);
  addTime("GnssGgaTimeSinceLastDgpsUpdate", meta.Gga.TimeSinceLastDgpsUpdate);
  add("GnssGgaDgpsStationId", meta.Gga.DgpsStationId);

  add("GnssGsaGpsMode", meta.Gsa.GpsMode);
  add("GnssGsaFixMode", meta.Gsa.FixMode);
  add("GnssGsaSVs", SatelliteList(meta.Gsa.SVs));
  add("GnssGsaPdop", meta.Gsa.Pdop);
  add("GnssGsaHdop", meta.Gsa.Hdop);
  add("GnssGsaVdop", meta.Gsa.Vdop);

  addTime("GnssGstFixTime", meta.Gst.FixTime);
  add("GnssGstRms", meta.Gst.Rms);
  add("GnssGstSemiMajorError", meta.Gst.SemiMajorError);
  add("GnssGstSemiMinorError", meta.Gst.SemiMinorError);
  add("GnssGstErrorOrientation", meta.Gst.ErrorOrientation);
  add("GnssGstSigmaLatitudeError", meta.Gst.SigmaLatitudeError);
  add("GnssGstSigmaLongitudeError", meta.Gst.SigmaLongitudeError);
  add("GnssGstSigmaHeightError", meta.Gst.SigmaHeightError);

  add("GnssVtgTrueTrackDegrees", meta.Vtg.TrueTrackDegrees);
  add("GnssVtgMagneticTrackDegrees", meta.Vtg.MagneticTrackDegrees);
  add("GnssVtgGroundSpeedKnots", meta.Vtg.GroundSpeedKnots);
  add("GnssVtgGroundSpeedKilometersPerHour", meta.Vtg.GroundSpeedKilometersPerHour);
  return record;
}

}  // namespace plom
