// A receiver that is attached to the phone. Its library delivers each fix in these records, whose names come from the
// library.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "Describe.h"

namespace plom {

struct nmeaTIME {
  int year = 0, mon = 0, day = 0, hour = 0, min = 0, sec = 0, hsec = 0;
};
struct nmeaSATELLITE {
  int id = 0, in_use = 0, elv = 0, azimuth = 0, sig = 0;
};
struct nmeaSATINFO {
  int inuse = 0, inview = 0;
  std::vector<nmeaSATELLITE> sat;
};

struct nmeaINFO {
  int smask = 0;  // bit mask of the NMEA sentences that have filled the record
  nmeaTIME utc;
  int sig = 0;          // quality of the fix, as in the NMEA sentence GGA
  int fix = 1;          // mode of the fix, as in the NMEA sentence GSA
  double dgps_age = 0;  // seconds
  int dgps_sid = 0;
  double geoidal_sep = 0;  // metres
  int num_all_sats_used = 0;
  double PDOP = 0, HDOP = 0, VDOP = 0;
  double lat = 0, lon = 0;                // degrees × 100 + minutes, negative in the south and west
  double elv = 0;                         // metres above mean sea level
  double speed = 0;                       // km/h
  double direction = 0, declination = 0;  // direction of movement in degrees from true and from magnetic north
  // Metres: the RMS of the pseudorange residuals, and the estimated errors of the position.
  double RMS = 0, dev_lat = 0, dev_lon = 0, dev_elv = 0, dev_xy = 0, dev_xyz = 0;
  nmeaSATINFO GPSsatinfo, GLONASSsatinfo, GALILEOsatinfo, BEIDOUsatinfo, QZSSsatinfo;
  // Measurements of a laser rangefinder: HV is the horizontal vector to the target, HT the height, and ML the missing
  // line, which connects two targets. HD is a horizontal distance, AZ an azimuth, INC an inclination, and SD a slope
  // distance.
  double PLTIT_HV_HDvalue = 0;
  char PLTIT_HV_HDvalueUnits = 0;
  double PLTIT_HV_AZvalue = 0;
  char PLTIT_HV_AZvalueUnits = 0;
  double PLTIT_HV_INCvalue = 0;
  char PLTIT_HV_INCvalueUnits = 0;
  double PLTIT_HV_SDvalue = 0;
  char PLTIT_HV_SDvalueUnits = 0;
  double PLTIT_HT_HTvalue = 0;
  char PLTIT_HT_HTvalueUnits = 0;
  double PLTIT_ML_HD = 0;
  char PLTIT_ML_HDunits = 0;
  double PLTIT_ML_AZ = 0;
  char PLTIT_ML_AZunits = 0;
  double PLTIT_ML_INC = 0;
  char PLTIT_ML_INCunits = 0;
  double PLTIT_ML_SD = 0;
  char PLTIT_ML_SDunits = 0;
};
PLOM_DESCRIBE(nmeaINFO, smask, utc, sig, fix, dgps_age, dgps_sid, geoidal_sep, num_all_sats_used, PDOP, HDOP, VDOP, lat,
              lon, elv, speed, direction, declination, RMS, dev_lat, dev_lon, dev_elv, dev_xy, dev_xyz, GPSsatinfo,
              GLONASSsatinfo, GALILEOsatinfo, BEIDOUsatinfo, QZSSsatinfo, PLTIT_HV_HDvalue, PLTIT_HV_HDvalueUnits,
              PLTIT_HV_AZvalue, PLTIT_HV_AZvalueUnits, PLTIT_HV_INCvalue, PLTIT_HV_INCvalueUnits, PLTIT_HV_SDvalue,
              PLTIT_HV_SDvalueUnits, PLTIT_HT_HTvalue, PLTIT_HT_HTvalueUnits, PLTIT_ML_HD, PLTIT_ML_HDunits,
              PLTIT_ML_AZ, PLTIT_ML_AZunits, PLTIT_ML_INC, PLTIT_ML_INCunits, PLTIT_ML_SD, PLTIT_ML_SDunits)

// Finds and reads receivers that are attached to the phone. Its callbacks run on threads of its own.
class IExternalAccessory {
 public:
  using OnError = std::function<void(const std::string& error)>;
  virtual ~IExternalAccessory() = default;
  // Searches for receivers. Calls onDevice once for each of them.
  virtual void GetGnssDevicesAsync(const std::string& deviceNamePattern,
                                   std::function<void(const std::string& id, const std::string& name)> onDevice,
                                   OnError onError) = 0;
  virtual void StartListenDeviceAsync(
      const std::string& deviceId, std::function<void(const std::string& name, const std::string& address)> onConnected,
      OnError onError, std::function<void(const nmeaINFO& info)> onData) = 0;
  virtual void StopListenDevice() = 0;
};

}  // namespace plom
