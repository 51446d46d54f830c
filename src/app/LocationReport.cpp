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
  const auto addValue = [&](const char* key, const FormatArgument& value) {
    record.emplace_back(key, Format("{0}", value));
  };
  const auto addTime = [&](const char* key, const std::optional<Duration>& time) {
    record.emplace_back(key, time ? DurationText(*time) : "");
  };
  const GnssData& fix = report.Fix;
  const GnssMetaInfo& meta = fix.MetaInfo;
  const Vector3& position = report.WorldPosition;

  addValue("Location", report.UserLocation);
  addValue("WorldPosition", Format("({0:G4}, {1:G4}, {2:G4})", position.x, position.y, position.z));
  addValue("Bearing", report.Heading);
  addValue("GnssId", report.Device.Id);
  addValue("GnssName", report.Device.Name);
  addValue("GnssModeValue", static_cast<int>(report.GnssMode));
  addValue("GnssMode", report.GnssMode);
  addValue("GnssBearing", report.CompassHeading);
  addValue("GnssLocation", GeoCoordinate(fix.Latitude, fix.Longitude, fix.Altitude.value_or(0)));
  addValue("GnssIsValid", meta.IsValid);
  addValue("GnssHorizontalAccuracy", meta.HorizontalAccuracy);
  addValue("GnssVerticalAccuracy", meta.VerticalAccuracy);
  addValue("GnssHrms", meta.Hrms);
  addValue("GnssVrms", meta.Vrms);
  addValue("Gnss3Drms", meta.ThreeDrms);
  addValue("GnssProviderName", meta.ProviderName);
  addValue("GnssRawData", meta.RawData);
  addValue("GnssIsEstimatedAccuracy", meta.IsEstimatedAccuracy);
  addValue("GnssDataCreationTimeUtc", FormatTime(fix.CreationTimeUtc, "MM/dd/yyyy HH:mm:ss.ff"));
  addValue("GnssLocationWithOffset", ToJson(report.FixAtPhone));
  addValue("AntennaPositionOffset", ToJson(report.AntennaPositionOffset));

  addTime("GnssGgaFixTime", meta.Gga.FixTime);
  addValue("GnssGgaLatitude", meta.Gga.Latitude);
  addValue("GnssGgaLongitude", meta.Gga.Longitude);
  addValue("GnssGgaQuality", meta.Gga.Quality);
  addValue("GnssGgaNumberOfSatellites", meta.Gga.NumberOfSatellites);
  addValue("GnssGgaHdop", meta.Gga.Hdop);
  addValue("GnssGgaAltitude", meta.Gga.Altitude);
  addValue("GnssGgaAltitudeUnits", meta.Gga.AltitudeUnits);
  addValue("GnssGgaHeightOfGeoid", meta.Gga.HeightOfGeoid);
  addValue("GnssGgaHeightOfGeoidUnits", meta.Gga.HeightOfGeoidUnits);
  addTime("GnssGgaTimeSinceLastDgpsUpdate", meta.Gga.TimeSinceLastDgpsUpdate);
  addValue("GnssGgaDgpsStationId", meta.Gga.DgpsStationId);

  addValue("GnssGsaGpsMode", meta.Gsa.GpsMode);
  addValue("GnssGsaFixMode", meta.Gsa.FixMode);
  addValue("GnssGsaSVs", SatelliteList(meta.Gsa.SVs));
  addValue("GnssGsaPdop", meta.Gsa.Pdop);
  addValue("GnssGsaHdop", meta.Gsa.Hdop);
  addValue("GnssGsaVdop", meta.Gsa.Vdop);

  addTime("GnssGstFixTime", meta.Gst.FixTime);
  addValue("GnssGstRms", meta.Gst.Rms);
  addValue("GnssGstSemiMajorError", meta.Gst.SemiMajorError);
  addValue("GnssGstSemiMinorError", meta.Gst.SemiMinorError);
  addValue("GnssGstErrorOrientation", meta.Gst.ErrorOrientation);
  addValue("GnssGstSigmaLatitudeError", meta.Gst.SigmaLatitudeError);
  addValue("GnssGstSigmaLongitudeError", meta.Gst.SigmaLongitudeError);
  addValue("GnssGstSigmaHeightError", meta.Gst.SigmaHeightError);

  addValue("GnssVtgTrueTrackDegrees", meta.Vtg.TrueTrackDegrees);
  addValue("GnssVtgMagneticTrackDegrees", meta.Vtg.MagneticTrackDegrees);
  addValue("GnssVtgGroundSpeedKnots", meta.Vtg.GroundSpeedKnots);
  addValue("GnssVtgGroundSpeedKilometersPerHour", meta.Vtg.GroundSpeedKilometersPerHour);
  return record;
}

}  // namespace plom
