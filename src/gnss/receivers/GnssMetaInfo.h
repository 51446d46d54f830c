// How good a fix is, and the receiver's own records behind it.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "Describe.h"

namespace plom {

// 404 stands for what the source did not say.
enum class GnssFixQuality {
  Invalid,
  GpsFix,
  DgpsFix,
  PpsFix,
  Rtk,
  FloatRtk,
  Estimated,
  ManualInput,
  Simulation,
  Undefined = 404
};
PLOM_DESCRIBE_ENUM(GnssFixQuality, Invalid, GpsFix, DgpsFix, PpsFix, Rtk, FloatRtk, Estimated, ManualInput, Simulation,
                   Undefined)

enum class GnssFixMode { NotAvailable = 1, Fix2D, Fix3D, Undefined = 404 };
PLOM_DESCRIBE_ENUM(GnssFixMode, NotAvailable, Fix2D, Fix3D, Undefined)

enum class GnssModeSelection { Auto, Manual, Undefined = 404 };
PLOM_DESCRIBE_ENUM(GnssModeSelection, Auto, Manual, Undefined)

using Duration = std::chrono::microseconds;

// A record as it is created says nothing: such is the record of a source that has none.
struct GnssGga {
  std::optional<Duration> FixTime;  // UTC time of day; none when unknown
  double Latitude = 0;
  double Longitude = 0;
  GnssFixQuality Quality = GnssFixQuality::Undefined;
  int NumberOfSatellites = 0;
  double Hdop = 0;
  double Altitude = 0;  // above mean sea level
  std::string AltitudeUnits = "m";
  double HeightOfGeoid = 0;  // above the ellipsoid
  std::string HeightOfGeoidUnits = "m";
  std::optional<Duration> TimeSinceLastDgpsUpdate;
  int DgpsStationId = 0;
};

struct GnssGsa {
  GnssModeSelection GpsMode = GnssModeSelection::Undefined;
  GnssFixMode FixMode = GnssFixMode::Undefined;
  std::vector<int> SVs;  // the satellites used
  double Pdop = 0;
  double Hdop = 0;
  double Vdop = 0;
};

// Metres, but for the orientation in degrees.
struct GnssGst {
  std::optional<Duration> FixTime;
  double Rms = 0;
  double SemiMajorError = 0;
  double SemiMinorError = 0;
  double ErrorOrientation = 0;
  double SigmaLatitudeError = 0;
  double SigmaLongitudeError = 0;
  double SigmaHeightError = 0;
};

struct GnssVtg {
  double TrueTrackDegrees = 0;
  double MagneticTrackDegrees = 0;
  double GroundSpeedKnots = 0;
  double GroundSpeedKilometersPerHour = 0;
};

struct GnssMetaInfo {
  // What a source that may not be relied on counts as: metres.
  static constexpr float HORIZONTAL_ACCURACY_STUB = 0.03f;

  bool IsValid = false;  // the source considers the fix usable
  double HorizontalAccuracy = 0;
  std::optional<double> VerticalAccuracy;
  std::optional<double> Hrms;
  std::optional<double> Vrms;
  std::optional<double> ThreeDrms;
  GnssGga Gga;
  GnssGsa Gsa;
  GnssGst Gst;
  GnssVtg Vtg;
  std::string ProviderName;
  std::string RawData;  // what the fix was made from, as received
  bool IsEstimatedAccuracy = false;
  bool IsTrusted = true;  // the accuracies may be relied on, unless the source says otherwise

  // By this value a fix is judged.
  double HorizontalAccuracyOrStub() const { return IsTrusted ? HorizontalAccuracy : HORIZONTAL_ACCURACY_STUB; }
};

}  // namespace plom
